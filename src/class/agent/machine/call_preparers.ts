/*
 * Maps the name of each local tool to the function that prepares its calls, with one table for
 * native environments and one for WSL. A caller picks the table by the kind of environment, then
 * the entry by tool name, and gets a prepared operation back. The entries mostly adapt signatures,
 * so that differing functions can be called in the same way.
 */
import type { AgentFileChangeStore } from '../records/file_changes';
import type { LocalNativeCallContext } from './calls/call_context';
import type { PreparedNativeOperation } from './calls/prepared_operation';
import { prepareNativeDirectory } from './calls/working_folder';
import { prepareNativeCommand } from './commands/command';
import { prepareCommandWait } from './commands/command_wait';
import { runLocalNativeProcess } from './commands/native_runner';
import { NATIVE_FILE_TOOL_NAMES, prepareNativeFileOperation } from './files/operation';
import { readTextToShow } from './files/reading';
import { prepareNativeSystemOperation } from './queries/operation';
import { NATIVE_SYSTEM_TOOL_NAMES } from './queries/queries';
import { prepareNativeResourceContext } from './queries/resource_context';
import { prepareWslCommand } from './wsl/command';
import { prepareWslDirectory } from './wsl/directory';
import { prepareWslFileOperation } from './wsl/files/operation';
import { prepareWslSystemOperation } from './wsl/queries';

/**
 * Entries that change no files may leave out the third parameter; TypeScript accepts functions
 * that take fewer.
 */
type PrepareCall = (
  context: LocalNativeCallContext,
  request: Record<string, unknown>,
  /** Where changes of files are written down. */
  files: AgentFileChangeStore,
) => Promise<PreparedNativeOperation>;

/**
 * A name that isn't in the map gives undefined, so a caller has to handle tools that an
 * environment doesn't offer.
 */
type Preparers = ReadonlyMap<string, PrepareCall>;

/**
 * The lists of names are spread into entries, and each closure passes its own name on, since one
 * function prepares the whole group. A name added to such a list gets an entry in both tables. For
 * commands, `readText` is set after the spread and so wins over one from the preparation.
 */
const NATIVE: Preparers = new Map<string, PrepareCall>([
  [
    'native_resource_context',
    (context, request) => prepareNativeResourceContext(context, request, prepareNativeDirectory),
  ],
  [
    'local_command_exec',
    async (context, request) => ({
      ...(await prepareNativeCommand(context, request)),
      readText: readTextToShow,
    }),
  ],
  ['local_command_wait', prepareCommandWait],
  ...NATIVE_SYSTEM_TOOL_NAMES.map((name): [string, PrepareCall] => [
    name,
    (context, request) =>
      prepareNativeSystemOperation(context, name, request, { run: runLocalNativeProcess }),
  ]),
  ...NATIVE_FILE_TOOL_NAMES.map((name): [string, PrepareCall] => [
    name,
    (context, request, store) => prepareNativeFileOperation(context, name, request, { store }),
  ]),
]);

/**
 * A call in a WSL distribution checks the distribution and its folder itself, right before it runs. So
 * `reach` does nothing here: an earlier look could hold the program up.
 */
const inGuest =
  (prepare: PrepareCall): PrepareCall =>
  async (...call) => ({ ...(await prepare(...call)), reach: async () => undefined });

/**
 * Offers the same tools as the native table except `local_command_wait`. The file tools aren't
 * wrapped in `inGuest`, so they keep whatever `reach` their own preparation gives.
 * `prepareNativeResourceContext` serves both tables and differs only in the directory function it
 * is handed.
 */
const WSL: Preparers = new Map<string, PrepareCall>([
  [
    'native_resource_context',
    inGuest((context, request) => prepareNativeResourceContext(context, request, prepareWslDirectory)),
  ],
  ['local_command_exec', inGuest(prepareWslCommand)],
  ...NATIVE_SYSTEM_TOOL_NAMES.map((name): [string, PrepareCall] => [
    name,
    inGuest((context, request) => prepareWslSystemOperation(context, name, request)),
  ]),
  ...NATIVE_FILE_TOOL_NAMES.map((name): [string, PrepareCall] => [
    name,
    (context, request, store) => prepareWslFileOperation(context, name, request, { store }),
  ]),
]);

/** For each kind of environment, the functions that prepare the calls of its tools. */
export const CALL_PREPARERS: Record<LocalNativeCallContext['environment']['environmentKind'], Preparers> = {
  native: NATIVE,
  wsl: WSL,
};
