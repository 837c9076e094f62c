import { Refusal } from '../../../../common/errors';
import type { AgentFileChangeStore } from '../../records/file_changes';
import type { LocalNativeCallContext } from '../calls/call_context';
import type { PreparedNativeOperation } from '../calls/prepared_operation';
import { asContextError } from './error_codes';
import type { NativeFileToolName } from './operation';
import { FilePlaces } from './places';

/** Resolves one call of a file tool, here or in a distribution. */
type PrepareFileCall = (
  context: LocalNativeCallContext,
  toolName: NativeFileToolName,
  request: unknown,
  /** Where changes are written down. */
  files: { store: AgentFileChangeStore },
) => Promise<PreparedNativeOperation>;

const MAX_PREPARATIONS = 4;

export function fewAtOnce(prepare: PrepareFileCall): PrepareFileCall {
  const places = new FilePlaces(MAX_PREPARATIONS);
  return async (context, ...call) => {
    try {
      return await places.work(context.signal, () => prepare(context, ...call));
    } catch (error) {
      // A refusal tells the model what it got wrong.
      throw error instanceof Refusal ? error : asContextError(error);
    }
  };
}
