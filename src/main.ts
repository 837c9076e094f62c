import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import { readSavedLanguage } from './class/settings/saved_language';
import { ADDRESS_LIMIT_MS } from './common/address_limit';
import { common } from './common/common';
import { messageOf } from './common/errors';
import { say, speak } from './common/say';
import { saveCompiledCode } from './core/compiled_code';
import { explainFailure } from './core/failed_start';
import { PREVIEW_SCHEME } from './core/local_preview_protocol';
import { MainWindow } from './core/main_window';
import { openPage } from './core/page_address';
import { failTrial, leaveTrial } from './core/trial';
import { openShell } from './shell';
import { closeInheritedFiles } from './shell/system/inherited_files';
import type { Shell } from './shell/types';

closeInheritedFiles();
// Who ends a server of theirs by `pkill node` means no other program.
process.title = 'kv-term';

// One domain's mistake must not end everybody's sessions.
process.on('uncaughtException', (error) => console.error(error));
process.on('unhandledRejection', (error) => console.error(error));
// Who started it may have gone. Telling of that would fail in its turn, for ever.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

setDefaultAutoSelectFamilyAttemptTimeout(ADDRESS_LIMIT_MS);

void start(openShell());

async function start(shell: Shell): Promise<void> {
  common.shell = shell;
  speak(readSavedLanguage(shell.facts.userData));
  shell.declareScheme(PREVIEW_SCHEME, ['standard', 'secure', 'fetch', 'cors', 'stream']);
  try {
    if (!(await shell.takeInstanceLock())) {
      leaveTrial();
      return shell.exitNow(0);
    }
    await shell.whenReady();
    const window = new MainWindow(shell, () => openPage(shell));
    await window.warmUp();
    // Everything else takes as long to load as the browser takes to start.
    const { Core } = await import('./core/core');
    await new Core(shell, window).run();
    await saveCompiledCode();
  } catch (error) {
    if (failTrial(messageOf(error))) return shell.exitNow(1);
    await shell.showFatalBox({
      title: say('ERROR'),
      text: say('NOT_STARTED', { reason: explainFailure(error, shell.facts.userData) }),
      button: say('BUTTON_OK'),
    });
    shell.exitNow(0);
  }
}
