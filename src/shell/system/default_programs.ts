import { isAbsolute } from 'node:path';
import { holdsBytes } from '../../common/byte_names';
import { Refusal } from '../../common/errors';
import { addressOfPath } from '../../common/file_address';
import { say } from '../../common/say';
import { type RunTool, runTool } from './tools';

/**
 * If the tool that opens something fails, it has done so by then. One that still runs is the opened program
 * itself.
 */
const OPENED_AFTER_MS = 3000;

/** Opens an address or an absolute path with the system's default program for it. */
export async function openWithSystem(
  target: string,
  platform: NodeJS.Platform = process.platform,
  run: RunTool = runTool,
): Promise<void> {
  // The tools below could take any other text for an option.
  if (!isAbsolute(target) && !URL.canParse(target)) throw new Refusal(say('CANNOT_OPEN', { target }));
  const options = { acceptAfterMs: OPENED_AFTER_MS };
  if (platform === 'win32') await run('rundll32.exe', ['url.dll,FileProtocolHandler', target], options);
  else if (platform === 'darwin') await run('open', [target], options);
  // A path that isn't valid UTF-8 would be changed as an argument, so it is passed as an address.
  else await run('xdg-open', [holdsBytes(target) ? addressOfPath(target) : target], options);
}
