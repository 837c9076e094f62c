/** This program tells the person why the main program can't be loaded, without using anything of that. */
import { readSavedLanguage } from '../class/settings/saved_language';
import { messageOf } from '../common/errors';
import { say, speak } from '../common/say';
import { readStartOptions } from '../shell/start_options';
import { systemDialogs } from '../shell/system/dialogs';
import { closeInheritedFiles } from '../shell/system/inherited_files';
import { explainFailure } from './failed_start';

// One of the inherited files is the pipe to a browser. The browser ends only when no process holds the pipe
// any more.
closeInheritedFiles();
const [code = '', message = '', ...programArguments] = process.argv.slice(2);
speak(readSavedLanguage(readStartOptions(programArguments).userData));
const text = explainFailure(Object.assign(new Error(message), { code }));
console.error(text);
systemDialogs()
  .tell({ title: say('START_FAILED'), text, button: say('BUTTON_OK') })
  .catch((error: unknown) => console.error(messageOf(error)));
