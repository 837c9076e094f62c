import { isAbsolute, win32 } from 'node:path';
import { isSha256 } from '../../../../common/digest';
import { CONTROL } from '../../../../local/checks';
import { systemProgramEnvironment } from '../../../windows_powershell';
import { LocalAgentContextError } from '../../policy/local_errors';
import { invalidInput, requireInteger } from '../calls/request';
import loader from './guest/loader.py?raw';
import supervisor from './guest/supervisor.py?raw';

/** The distribution that something is run in. */
export interface WslGuest {
  /** Path of the program with which Windows starts the distribution. */
  executable: string;
  distribution: string;
  /** When given, nothing runs in a guest with another identity, even if it has the same name. */
  expectedIdentity?: string | undefined;
}

export interface WslPythonOptions extends WslGuest {
  /** The text of a program of ours. It must call `emit` once, and gets whatever is to be told to it as `input`. */
  script: string;
  input: unknown;
  timeoutMs?: number | undefined;
  /** Limit for the result. */
  maxOutputBytes?: number | undefined;
  signal: AbortSignal;
  /** Called again and again. Throws once the work is no longer wanted. */
  assertCurrent: () => void;
}

const MAX_SCRIPT_LENGTH = 200_000;
const TIMEOUT_MS = { usual: 15_000, most: 130_000 };
const OUTPUT_BYTES = { least: 256, usual: 4 * 1024 * 1024, most: 16 * 1024 * 1024 };
/** The guest refuses longer requests. */
const MAX_REQUEST_BYTES = 24 * 1024 * 1024;
const MAX_NAME_LENGTH = 256;

export interface PythonRequest {
  timeoutMs: number;
  maxOutputBytes: number;
  /** What the guest is sent: the supervisor, and the request that it carries out. */
  text: string;
}

export function writePythonRequest(options: WslPythonOptions): PythonRequest {
  const { executable, distribution, script, input, expectedIdentity } = options;
  const timeoutMs = requireInteger(options.timeoutMs ?? TIMEOUT_MS.usual, 1, TIMEOUT_MS.most);
  const maxOutputBytes = requireInteger(
    options.maxOutputBytes ?? OUTPUT_BYTES.usual,
    OUTPUT_BYTES.least,
    OUTPUT_BYTES.most,
  );
  const isKnowable = expectedIdentity === undefined || isSha256(expectedIdentity);
  if (!isAbsolute(executable) || !isDistributionName(distribution) || !isKnowable) throw invalidInput();
  if (script.length > MAX_SCRIPT_LENGTH) throw invalidInput();
  const request = `${JSON.stringify({ script, input, expectedIdentity, timeoutMs, maxOutputBytes })}\n`;
  if (Buffer.byteLength(request) > MAX_REQUEST_BYTES)
    throw new LocalAgentContextError('LOCAL_AGENT_LIMIT_EXCEEDED');
  return { timeoutMs, maxOutputBytes, text: `${JSON.stringify(supervisor)}\n${request}` };
}

/** Any other name could be read as an option or as a path. */
function isDistributionName(name: string): boolean {
  const isText = name !== '' && name.length <= MAX_NAME_LENGTH && name === name.trim();
  return isText && !name.startsWith('-') && !/[\\/]/.test(name) && !CONTROL.test(name);
}

export const pythonArguments = (distribution: string): string[] => [
  ...['--distribution', distribution, '--exec', '/usr/bin/python3', '-I', '-u', '-c', loader],
];

export const launcherEnvironment = (launcher: string, platform = process.platform) =>
  platform === 'win32' ? systemProgramEnvironment(systemRootOf(launcher)) : {};

export const systemRootOf = (launcher: string) => win32.dirname(win32.dirname(launcher));
