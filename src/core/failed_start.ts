import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { buildFolder } from '../common/builds';
import { messageOf } from '../common/errors';
import { say } from '../common/say';

/** A package is missing, was made for another Node, or needs a newer system. */
const UNLOADABLE = ['ERR_DLOPEN_FAILED', 'MODULE_NOT_FOUND', 'ERR_MODULE_NOT_FOUND'];

/** Why the program can't start, and what helps where that doesn't tell. */
export function explainFailure(error: unknown): string {
  // The rest lists who has asked for it.
  const [reason = ''] = messageOf(error).split('\n');
  const { code = '' } = error as { code?: string };
  if (!UNLOADABLE.includes(code)) return messageOf(error);
  const isReleased = existsSync(join(buildFolder, 'resources', 'update_key.pem'));
  const folder = resolve(buildFolder, '../..');
  return isReleased ? say('PARTS_UNFIT', { reason }) : say('PARTS_OUTDATED', { reason, folder });
}
