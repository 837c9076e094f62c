/**
 * What is known about a failure on the local machine travels beside the error, never in it: the
 * error keeps its code and message, nothing of this is serialised, and the error log finds it.
 */

/** A field that is present counts, even as `undefined`: a snapshot of a process has them all. */
export interface LocalTerminalDiagnosticContext {
  /** A fixed name of the step that failed. */
  stage?: string;
  shell?: string;
  elapsedMs?: number;
  timeoutMs?: number;
  startupElapsedMs?: number;
  startupTimeoutMs?: number;
  /** `undefined` when no exit was seen, null when the process ended without a code. */
  exitCode?: number | null;
  /** `undefined` when no exit was seen, null when the process ended without a signal. */
  signal?: string | null;
  stdoutBytes?: number;
  stderrBytes?: number;
  outputMarkers?: string[];
  outputTruncated?: boolean;
}

const contexts = new WeakMap<Error, LocalTerminalDiagnosticContext>();

/** Adds what the error doesn't carry yet, so the innermost and most exact report wins. */
export function annotateLocalTerminalError<E extends Error>(
  error: E,
  context: LocalTerminalDiagnosticContext,
): E {
  contexts.set(error, { ...context, ...contexts.get(error) });
  return error;
}

export function getLocalTerminalDiagnostics(error: Error): LocalTerminalDiagnosticContext | undefined {
  return contexts.get(error);
}

/** The part of an output that is searched: enough for every message of a system tool. */
const PREVIEW_BYTES = 8192;
const MAX_MARKERS = 16;

/** Watches the output of one child process and tells of it only what can hold no secret. */
export class LocalTerminalProcessDiagnostics {
  private readonly startedAt = performance.now();
  private readonly output = { stdout: new OutputPreview(), stderr: new OutputPreview() };

  /** To be made right before the process is started, so that a failure to start is covered, too. */
  constructor(
    private readonly stage: string,
    private readonly timeoutMs: number,
    private readonly shell = 'wsl',
  ) {}

  receive(stream: 'stdout' | 'stderr', data: Uint8Array): void {
    this.output[stream].receive(data);
  }

  /** To be called without arguments when no exit was seen. */
  snapshot(exitCode?: number | null, signal?: string | null): LocalTerminalDiagnosticContext {
    const { stdout, stderr } = this.output;
    const markers = new Set([...stdout.markers(), ...stderr.markers()]);
    return {
      stage: this.stage,
      shell: this.shell,
      elapsedMs: Math.round(performance.now() - this.startedAt),
      timeoutMs: this.timeoutMs,
      exitCode,
      signal,
      stdoutBytes: stdout.bytes,
      stderrBytes: stderr.bytes,
      outputMarkers: [...markers].slice(0, MAX_MARKERS),
      outputTruncated: Math.max(stdout.bytes, stderr.bytes) > PREVIEW_BYTES,
    };
  }
}

/** The exact length of a stream and a copy of its beginning. */
class OutputPreview {
  bytes = 0;
  private readonly kept: Buffer[] = [];

  receive(data: Uint8Array): void {
    const room = PREVIEW_BYTES - this.bytes;
    if (room > 0) this.kept.push(Buffer.from(data.subarray(0, room)));
    this.bytes += data.length;
  }

  markers(): string[] {
    return findMarkers(decodeOutput(Buffer.concat(this.kept)));
  }
}

/** The tools of Windows write UTF-16, mostly without saying so. */
function decodeOutput(bytes: Buffer): string {
  const marked = bytes[0] === 0xff && bytes[1] === 0xfe;
  const wide = marked || bytes.some((byte, position) => position % 2 === 1 && byte === 0);
  return wide
    ? new TextDecoder('utf-16le').decode(bytes.subarray(0, bytes.length - (bytes.length % 2)))
    : new TextDecoder().decode(bytes);
}

/** The codes are named one by one: a word that merely looks like a code may be part of a password. */
const SYMBOLIC_CODES = [
  'E_ACCESSDENIED',
  'E_INVALIDARG',
  'E_FAIL',
  'E_UNEXPECTED',
  'E_OUTOFMEMORY',
  'E_NOTIMPL',
  'WSL_E_WSL_OPTIONAL_COMPONENT_REQUIRED',
  'WSL_E_NOT_INSTALLED',
  'WSL_E_DEFAULT_DISTRO_NOT_FOUND',
  'WSL_E_DISTRO_NOT_FOUND',
  'WSL_E_HYPERV_NOT_INSTALLED',
  'WSL_E_VIRTUAL_MACHINE_PLATFORM_REQUIRED',
  'ERROR_LINUX_SUBSYSTEM_NOT_PRESENT',
  'ERROR_FILE_NOT_FOUND',
  'ERROR_PATH_NOT_FOUND',
  'ERROR_ACCESS_DENIED',
  'ERROR_SERVICE_NOT_ACTIVE',
  'ERROR_TIMEOUT',
  'HCS_E_SERVICE_NOT_AVAILABLE',
  'HCS_E_HYPERV_NOT_INSTALLED',
];

/** A number counts only on a line that holds nothing but a label or the path of a component and itself. */
const NUMERIC_CODE = (() => {
  const component = 'Wsl/(?:[A-Za-z][A-Za-z0-9]{0,40}/){0,8}';
  const label = '(?:错误代码|錯誤碼|Error code)[ \\t]*[:：][ \\t]*';
  return new RegExp(`^[ \\t]*(?:${label}(?:${component})?|${component})(0x[0-9A-Fa-f]{8})[ \\t]*$`, 'gm');
})();

const REASONS: [phrase: RegExp, marker: string][] = [
  [/\bpermission denied\b/i, 'permission-denied'],
  [/\bno such file or directory\b/i, 'file-not-found'],
  [/\bsyntax error\b/i, 'shell-syntax-error'],
  [/\bexecvpe\(.{0,256}\) failed\b/i, 'execvpe-failed'],
  [/\b(?:unrecognized|unknown|invalid) (?:command line )?option\b/i, 'invalid-option'],
];

function findMarkers(text: string): string[] {
  const words = new Set(text.match(/\w+/g));
  const symbolic = SYMBOLIC_CODES.filter((code) => words.has(code));
  const numeric = Array.from(text.matchAll(NUMERIC_CODE), (match) => match[1] ?? '').slice(0, MAX_MARKERS);
  const reasons = REASONS.filter(([phrase]) => phrase.test(text)).map(([, marker]) => marker);
  return [...symbolic, ...numeric, ...reasons];
}
