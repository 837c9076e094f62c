import { execFileSync } from 'node:child_process';
import { chmodSync, chownSync, copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseAgentArtifactStore } from '../../src/class/agent/records/artifacts';
import type { AgentTool } from '../../src/class/agent/tools/tool';
import type { AgentResourceRef } from '../../src/types/agent_resource';
import { saveHost } from './agent_call';
import { callTool, lookFirst, saveServer } from './agent_tools';
import { canHaveOwnUser, ownUser } from './own_users';
import { type SshServer, type SshServerOptions, startSshServer } from './sshd';

const MACHINE_COMMANDS = ':/usr/sbin:/usr/bin:/sbin:/bin';

/** A server with files, and the agent's tools at work on them. */
export class ServerFiles {
  private constructor(
    readonly server: SshServer,
    readonly host: AgentResourceRef,
    readonly folder: string,
    /** Its commands come before those of the machine. */
    readonly commands: string,
  ) {}

  static async start(
    options: SshServerOptions = {},
    machineCommands = MACHINE_COMMANDS,
  ): Promise<ServerFiles> {
    const commands = mkdtempSync(join(tmpdir(), 'kv-commands-'));
    chmodSync(commands, 0o755);
    const config = [`SetEnv PATH=${commands}${machineCommands}`, ...(options.config ?? [])];
    const server = await startSshServer({ ...options, config });
    const folder = mkdtempSync(join(server.home, 'files-'));
    const files = new ServerFiles(server, saveServer(server), folder, commands);
    files.own(folder, 0o755);
    return files;
  }

  /** Each of its commands can do less than those of other systems. */
  static async startSmall(): Promise<ServerFiles> {
    const files = await ServerFiles.start({}, '');
    execFileSync('busybox', ['--install', '-s', files.commands]);
    return files;
  }

  async stop(): Promise<void> {
    await this.server.stop();
    rmSync(this.commands, { recursive: true });
  }

  /** Puts a script in the place of a command of the server. Gives what takes it away. */
  replaceCommand(name: string, script: string): () => void {
    const path = join(this.commands, name);
    writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    return () => rmSync(path);
  }

  /** A program of this machine by another name, under which its processes are known. */
  copyCommand(name: string, newName: string): string {
    const path = join(this.commands, newName);
    copyFileSync(execFileSync('which', [name]).toString().trim(), path);
    chmodSync(path, 0o755);
    return path;
  }

  /** The same with a login as root, where a test may have one. */
  get asRoot(): ServerFiles {
    const host = canHaveOwnUser ? saveHost(this.server, { user: 'root' }) : this.host;
    return new ServerFiles(this.server, host, this.folder, this.commands);
  }

  path(name: string): string {
    return join(this.folder, name);
  }

  make(name: string, content: string | Buffer = '', mode = 0o644): string {
    const path = this.path(name);
    writeFileSync(path, content);
    this.own(path, mode);
    return path;
  }

  makeFolder(name: string, mode = 0o755): string {
    const path = this.path(name);
    mkdirSync(path);
    this.own(path, mode);
    return path;
  }

  async call(tool: AgentTool, args: Record<string, unknown>, facts?: Parameters<typeof callTool>[3]) {
    const { data, ...result } = await callTool(tool, args, [this.host], facts);
    return { ...result, data: data as Record<string, unknown> };
  }

  /** With the texts that the person would read. */
  async lookFirst(
    tool: AgentTool,
    args: Record<string, unknown>,
    unaskedPaths: string[] = [],
    { asRoot = false, mayBeOther = false } = {},
  ) {
    const facts = { ref: this.host, asRoot, mayBeOther, runId: 'run' };
    const unasked = unaskedPaths.map((path) => ({ ...facts, path }));
    const call = await lookFirst(tool, args, [this.host], unasked);
    const store = new DatabaseAgentArtifactStore();
    const read = async (id?: string) => id && (await store.readForPerson('run', id)).content;
    const shown = (call.found.files ?? []).map(async ({ path, before, after }) => ({
      path,
      before: await read(before),
      after: await read(after),
    }));
    return { call, shown: await Promise.all(shown) };
  }

  private own(path: string, mode: number): void {
    if (canHaveOwnUser) chownSync(path, ownUser.id, ownUser.id);
    chmodSync(path, mode);
  }
}
