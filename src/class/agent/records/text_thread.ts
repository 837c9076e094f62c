/** The thread that works with the long texts of the agent's records, over a connection of its own. */

import { parentPort } from 'node:worker_threads';
import { common } from '../../../common/common';
import { messageOf, Refusal } from '../../../common/errors';
import { useKeys } from '../../secrets/keys';
import { AgentRefusal } from '../refusal';
import { connectAgentDatabase } from './database';
import type { TextAnswer, TextCall } from './long_texts';
import { textWork } from './text_work';

// A failed call is answered as well, under the same id, so its caller isn't left waiting.
parentPort?.on('message', (call: TextCall) => parentPort?.postMessage(answer(call)));

/**
 * The keys are set first, as the work may need them to decrypt. The connection stays open for
 * later calls and is replaced when another file is named.
 */
function answer({ id, file, name, args, keys }: TextCall): TextAnswer {
  try {
    useKeys(keys);
    if (common.agentDataSource?.$client.name !== file) common.agentDataSource = connectAgentDatabase(file);
    const work = textWork[name] as (...args: unknown[]) => unknown;
    return { id, value: work(...args) };
  } catch (error) {
    // The class of an error is lost between threads, so its kind and code travel as plain fields.
    const code = error instanceof AgentRefusal ? error.code : undefined;
    return { id, failure: messageOf(error), isRefusal: error instanceof Refusal, code };
  }
}
