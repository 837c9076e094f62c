import { type ITerminalAddon, Terminal } from '@xterm/xterm';
import { watch } from 'vue';
import { t } from '../../locales';
import { useSettingsStore } from '../../stores/settings';

/** Has a screen reader read the lines and what comes anew, while the person's settings ask for it. */
export class ScreenReader implements ITerminalAddon {
  private stop = () => {};

  activate(emulator: Terminal): void {
    Object.assign(Terminal.strings, {
      promptLabel: t('terminal.heard.input'),
      tooMuchOutput: t('terminal.heard.tooMuch'),
    });
    const settings = useSettingsStore();
    const isWanted = () => settings.stored?.terminal.screenReader === 1;
    this.stop = watch(
      isWanted,
      (wanted) => {
        emulator.options.screenReaderMode = wanted;
      },
      { immediate: true },
    );
  }

  dispose(): void {
    this.stop();
  }
}
