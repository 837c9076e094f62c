/**
 * This program watches over a new build during its trial. Its input ends when that build ends, for whatever
 * reason.
 */
import { dirname } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { readSavedLanguage } from '../class/settings/saved_language';
import { buildFolder, dropNext, NO_FAILURE, startFormerBuild } from '../common/builds';
import { messageOf, reasonIn } from '../common/errors';
import { say, speak } from '../common/say';
import { readStartOptions } from '../shell/start_options';
import { systemDialogs } from '../shell/system/dialogs';
import { closeInheritedFiles } from '../shell/system/inherited_files';

const WINDOW_WITHIN_MS = 60_000;
/**
 * The pause before the message box. By then the window of the former build has opened, which would otherwise
 * cover the box.
 */
const BOX_AFTER_MS = 5000;

// One of the inherited files is the pipe to a browser. The browser ends only when no process holds the pipe
// any more.
closeInheritedFiles();
const [program = '', ...programArguments] = process.argv.slice(2);
speak(readSavedLanguage(readStartOptions(programArguments).userData));
void watch();

async function watch(): Promise<void> {
  let isLate = false;
  const deadline = setTimeout(() => {
    isLate = true;
    process.kill(Number(program), 'SIGKILL');
  }, WINDOW_WITHIN_MS);
  const result = await text(process.stdin);
  clearTimeout(deadline);
  if (result === NO_FAILURE) return;
  const reason = isLate ? say('BUILD_SHOWS_NO_WINDOW') : reasonIn(result) || say('BUILD_ENDED');
  const message = {
    title: say('BUILD_FAILED'),
    text: say('BUILD_REPLACED', { reason }),
    button: say('BUTTON_OK'),
  };
  console.error(`${message.title}: ${message.text}`);
  startFormerBuild(programArguments);
  try {
    // Otherwise the next start would try the failed build again.
    dropNext(dirname(buildFolder));
  } catch (error) {
    console.error(messageOf(error));
  }
  await wait(BOX_AFTER_MS);
  await systemDialogs()
    .tell(message)
    .catch((error: unknown) => console.error(messageOf(error)));
}
