import { isAbsolute } from 'node:path';
import { holdsBytes } from '../../common/byte_names';
import { Refusal } from '../../common/errors';
import { addressOfPath } from '../../common/file_address';
import { say } from '../../common/say';
import { type RunTool, runTool } from './tools';

/** By then an opener that fails has failed; one that still runs is the opened program itself. */
const OPENED_AFTER_MS = 3000;

/** Opens an address or an absolute path with the program that the system keeps for it. */
export async function openWithSystem(
  target: string,
  platform: NodeJS.Platform = process.platform,
  run: RunTool = runTool,
): Promise<void> {
  // Anything else could be taken for an option by the tools below.
  if (!isAbsolute(target) && !URL.canParse(target)) throw new Refusal(say('CANNOT_OPEN', { target }));
  const options = { acceptAfterMs: OPENED_AFTER_MS };
  if (platform === 'win32') await run('rundll32.exe', ['url.dll,FileProtocolHandler', target], options);
  else if (platform === 'darwin') await run('open', [target], options);
  // The bytes of an old name would not reach it as an argument.
  else await run('xdg-open', [holdsBytes(target) ? addressOfPath(target) : target], options);
}
