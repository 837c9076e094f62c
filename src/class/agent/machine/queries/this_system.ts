/*
 * Reads facts, tool versions, processes and ports of the machine the agent runs on. Facts come
 * straight from Node, while everything else goes through the QueryRun, which finds a program, runs
 * it within limits and throws on failure. The platform decides which program or script is asked
 * and which parser turns its text into rows. Nothing is kept between calls, so each one reads
 * anew.
 */
import { arch, availableParallelism, freemem, release, totalmem, uptime } from 'node:os';
import {
  type NativePortRow,
  type PortProtocol,
  parseNativeLinuxPorts,
  parseNativeMacPorts,
  parseNativeWindowsPorts,
} from './port_rows';
import {
  type NativeProcessRow,
  parseNativePosixProcesses,
  parseNativeWindowsProcesses,
} from './process_rows';
import { PORT_PROGRAMS, PROCESS_PROGRAM } from './programs';
import type { QueryRun } from './query_run';
import type { SystemFacts, SystemSource } from './system_source';
import { programsOf, type VersionedTool } from './tool_versions';
import { PORT_SCRIPT, PROCESS_SCRIPT } from './windows_scripts';

const VERSION_LIMITS = { timeoutMs: 2000, maxBytes: 8192 };

/** Answers queries about this machine with what its own programs tell. */
export class ThisSystem implements SystemSource {
  constructor(private readonly run: QueryRun) {}

  async readFacts(): Promise<SystemFacts> {
    return {
      platform: this.run.platform,
      architecture: arch(),
      release: release(),
      cpuCount: availableParallelism(),
      totalMemoryBytes: totalmem(),
      freeMemoryBytes: freemem(),
      uptimeSeconds: Math.floor(uptime()),
    };
  }

  async readVersions(tools: readonly VersionedTool[]): Promise<(string | null)[]> {
    const texts = [];
    // One tool after the other, with null kept for a missing one, so that each text stands at the
    // place of its tool.
    for (const tool of tools) texts.push(await this.readVersion(tool));
    return texts;
  }

  async readProcesses(): Promise<NativeProcessRow[]> {
    const { run } = this;
    if (run.platform === 'windows')
      return parseNativeWindowsProcesses(await run.listByScript(PROCESS_SCRIPT));
    return parseNativePosixProcesses(
      await run.list(PROCESS_PROGRAM, ['-A', '-ww', '-o', 'pid=,ppid=,rss=,comm=']),
    );
  }

  async readPorts(protocols: readonly PortProtocol[]): Promise<NativePortRow[]> {
    const { run } = this;
    // Script and parser cover both protocols here, as does the Linux call below, so the caller has
    // to filter the rows.
    if (run.platform === 'windows') return parseNativeWindowsPorts(await run.listByScript(PORT_SCRIPT));
    if (run.platform === 'linux')
      return parseNativeLinuxPorts(await run.list(PORT_PROGRAMS.linux, ['-H', '-lntu']));
    const rows: NativePortRow[] = [];
    for (const protocol of protocols) {
      const sockets = protocol === 'tcp' ? ['-iTCP', '-sTCP:LISTEN'] : ['-iUDP'];
      // `lsof` also exits with 1 when it finds no socket. Only when it printed nothing at all does
      // that count as an empty list; with any message it stays a failure.
      const output = await run.list(
        PORT_PROGRAMS.macos,
        ['-nP', ...sockets, '-F0pfPn'],
        ({ exitCode, stdout, stderr }) => exitCode === 1 && stdout === '' && stderr === '',
      );
      rows.push(...parseNativeMacPorts(output, protocol));
    }
    return rows;
  }

  private async readVersion(tool: VersionedTool): Promise<string | null> {
    const program = await this.run.find(programsOf(tool));
    if (program === null) return null;
    const { status, exitCode, stdout, stderr } = await this.run.run(program, ['--version'], VERSION_LIMITS);
    // A program that ran but failed costs only its own version. A timeout, a cancellation or too
    // much output has already thrown in `run` and ends the whole query.
    if (status !== 'completed' || exitCode !== 0) return null;
    // The version may come on either stream. If both hold text, the result has several lines,
    // which the one-line patterns in TOOLS don't match, so the tool counts as unavailable.
    return [stdout, stderr].filter((output) => output.trim() !== '').join('\n');
  }
}
