import { appendFileSync, lstatSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { arch, homedir, platform, release } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { localTime } from '../common/local_time';
import { getLocalTerminalDiagnostics, type LocalTerminalDiagnosticContext } from './diagnostics';
import { redactLogText } from './log_redaction';

export interface LocalErrorLogOptions {
  userData: string;
  appPath: string;
  version: string;
  /** The person's home folder; by default the one that the system knows. */
  home?: string;
}

/**
 * What one record says. These are fixed texts only: whatever else is known of a failure travels with the
 * error.
 */
export interface LocalErrorEntry {
  operation: string;
  code: string;
  summary: string;
  shell?: string;
  error?: unknown;
  scope?: 'agent-environment';
}

/** Most bytes that one run writes. The disk holds the records of two runs, so at most twice this. */
const MAX_RUN_BYTES = 5 * 1024 * 1024;
const MAX_CHAIN = 4;
const MAX_FRAMES = 16;

/** Ordinary refusals and cancellations, which explain themselves on the screen. */
const EXPECTED_CODES = new Set([
  'LOCAL_OPERATION_CANCELED',
  'LOCAL_CALLER_FORBIDDEN',
  'LOCAL_REQUEST_INVALID',
  'LOCAL_REQUEST_CONFLICT',
  'LOCAL_PROFILE_IN_USE',
  'LOCAL_PROFILE_INVALID',
  'LOCAL_PROFILE_NOT_FOUND',
  'LOCAL_PROFILE_DEFAULT_REQUIRED',
  'LOCAL_SESSION_NOT_FOUND',
  'LOCAL_SESSION_NOT_READY',
  'LOCAL_SESSION_BUSY',
  'LOCAL_SESSION_EXITED',
  'LOCAL_PLATFORM_UNSUPPORTED',
  'LOCAL_DIRECTORY_CHANGE_UNSUPPORTED',
  'LOCAL_WSL_NOT_INSTALLED',
  'LOCAL_AGENT_CALLER_INVALID',
  'LOCAL_AGENT_INVALID_INPUT',
]);

/**
 * The technical detail of failures on the local machine, without anything that could expose a
 * person. It never fails into its caller: once it cannot write, it is off for the rest of the run.
 */
export class LocalErrorLog {
  private initialized = false;
  /** Null while logging is off. */
  private file: string | null = null;
  private bytes = 0;
  private version = '';
  private folders = { app: '', home: '' };
  /** A failure is reported by every layer on its way up; the first report counts. */
  private readonly written = new WeakSet<Error>();

  /** Keeps the records of the last run beside the new, empty ones. Only the first call acts. */
  initialize(options: LocalErrorLogOptions): void {
    if (this.initialized) return;
    this.initialized = true;
    try {
      this.version = options.version;
      this.folders = { app: options.appPath, home: options.home ?? homedir() };
      const folder = join(options.userData, 'logs', 'local-terminal');
      mkdirSync(folder, { recursive: true });
      const current = join(folder, 'error.log');
      const previous = join(folder, 'error.previous.log');
      const hasCurrent = isOwnFile(current);
      isOwnFile(previous);
      if (hasCurrent) renameSync(current, previous);
      writeFileSync(current, '', { flag: 'wx', mode: 0o600 });
      this.file = current;
    } catch {
      // The failure may name the person's folders, so it is not shown.
      console.warn('本地终端错误日志初始化失败，本次日志已停用。');
    }
  }

  write(entry: LocalErrorEntry): void {
    if (this.file === null || EXPECTED_CODES.has(entry.code) || this.bytes >= MAX_RUN_BYTES) return;
    try {
      const chain = errorChain(entry.error);
      if (chain.some((error) => this.written.has(error))) return;
      const record = `${this.recordLines(entry, chain).join('\n')}\n\n${'-'.repeat(60)}\n\n`;
      const size = Buffer.byteLength(record);
      if (this.bytes + size > MAX_RUN_BYTES) {
        this.bytes = MAX_RUN_BYTES;
        return;
      }
      appendFileSync(this.file, record);
      this.bytes += size;
      for (const error of chain) this.written.add(error);
    } catch {
      this.file = null;
      console.warn('本地终端错误日志写入失败，本次日志已停用。');
    }
  }

  /** The text as it may stand in the log. */
  clean(text: string): string {
    return redactLogText(text, this.folders);
  }

  private recordLines(entry: LocalErrorEntry, chain: Error[]): string[] {
    const known: LocalTerminalDiagnosticContext = Object.assign(
      {},
      ...chain.map(getLocalTerminalDiagnostics),
    );
    const label = entry.scope === 'agent-environment' ? '本机 Agent' : '本地终端';
    return [
      `[${timestamp(new Date())}] [ERROR] [${label}]`,
      `软件版本：${this.clean(this.version)}`,
      `系统环境：${platform()} / ${arch()} / ${release()}`,
      `Shell：${entry.shell ?? known.shell ?? '未知'}`,
      `操作：${this.clean(entry.operation)}`,
      `错误码：${entry.code}`,
      `错误摘要：${this.clean(entry.summary)}`,
      ...(known.stage ? [`失败阶段：${known.stage}`] : []),
      ...timeLine('启动总耗时', known.startupElapsedMs),
      ...timeLine('启动总时限', known.startupTimeoutMs),
      ...timeLine('阶段耗时', known.elapsedMs),
      ...timeLine('阶段时限', known.timeoutMs),
      ...(known.stdoutBytes === undefined ? [] : this.processLines(known)),
      ...chain.flatMap((error) => this.errorLines(error, entry)),
    ];
  }

  private processLines(known: LocalTerminalDiagnosticContext): string[] {
    const markers = this.clean(known.outputMarkers?.join(', ') ?? '');
    return [
      `进程退出码：${exitCodeText(known.exitCode)}`,
      `退出信号：${known.signal === undefined ? '未收到退出事件' : (known.signal ?? '无')}`,
      `输出字节数：stdout=${known.stdoutBytes}, stderr=${known.stderrBytes ?? 0}`,
      `输出诊断标记：${markers || '未识别到稳定错误码或已知原因'}`,
      `输出摘要截断：${known.outputTruncated ? '是（仅检查各通道前 8192 字节）' : '否'}`,
    ];
  }

  private errorLines(error: Error, entry: LocalErrorEntry): string[] {
    const code = 'code' in error && typeof error.code === 'string' ? error.code : '';
    const cause = this.causeText(error, entry);
    const frames = stackFrames(error).slice(0, MAX_FRAMES);
    return [
      ...(/^E[A-Z0-9_]{1,63}$/.test(code) ? [`系统错误码：${code}`] : []),
      ...(cause === null ? [] : [`底层原因：${cause}`]),
      ...(frames.length === 0 ? [] : ['错误堆栈：', this.clean(frames.join('\n'))]),
    ];
  }

  private causeText(error: Error, entry: LocalErrorEntry): string | null {
    // The message of such an error quotes the text that could not be read.
    if (error instanceof SyntaxError) return '数据解析失败（原始内容已省略）';
    if (error.message === entry.code) return null;
    if (entry.scope !== 'agent-environment') return this.clean(error.message);
    return /^LOCAL_[A-Z_]{1,80}$/.test(error.message) ? error.message : null;
  }
}

/** The one log of the process; it touches nothing until the program's entry initialises it. */
export const localErrorLog = new LocalErrorLog();

/**
 * Whether there is a file. Fails for a link and for a file with a second name, which would lead writes
 * elsewhere.
 */
function isOwnFile(path: string): boolean {
  const entry = lstatSync(path, { throwIfNoEntry: false });
  if (entry && !(entry.isFile() && entry.nlink === 1)) throw new Error('not a file of its own');
  return entry !== undefined;
}

/** The error and what caused it, outermost first. */
function errorChain(error: unknown): Error[] {
  const chain: Error[] = [];
  let current = error;
  while (current instanceof Error && chain.length < MAX_CHAIN && !chain.includes(current)) {
    chain.push(current);
    current = current.cause;
  }
  return chain;
}

/**
 * The lines below the trace's header. The header repeats the message, which may hold lines that look
 * like frames, so it is cut off by its length; a trace with another header gives nothing.
 */
function stackFrames(error: Error): string[] {
  const { message, stack = '' } = error;
  const end = message === '' ? '\n' : `: ${message}\n`;
  const at = stack.indexOf(end);
  if (at < 0 || stack.slice(0, at).includes('\n')) return [];
  return stack
    .slice(at + end.length)
    .split('\n')
    .filter((line) => /^\s+at /.test(line))
    .map((line) => line.replace(/file:\/\/[^\s)]+/, plainPath));
}

/** Modules are named by their address, which would go as a whole; the path below a known folder may stay. */
function plainPath(address: string): string {
  try {
    return fileURLToPath(address);
  } catch {
    return address;
  }
}

const timeLine = (name: string, time: number | undefined) =>
  time === undefined ? [] : [`${name}：${time} ms`];

function exitCodeText(code: number | null | undefined): string {
  if (code === undefined) return '未收到退出事件';
  // Windows reports its status codes as signed numbers, and documents them in this form.
  return code === null ? '无退出码' : `${code} (0x${(code >>> 0).toString(16).padStart(8, '0')})`;
}

/** Local time with its offset from UTC, so that records of two time zones can be put in order. */
function timestamp(now: Date): string {
  const offset = -now.getTimezoneOffset();
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0');
  const zone = `${offset < 0 ? '-' : '+'}${two(Math.abs(offset) / 60)}:${two(Math.abs(offset) % 60)}`;
  return `${localTime(now)}.${String(now.getMilliseconds()).padStart(3, '0')} ${zone}`;
}
