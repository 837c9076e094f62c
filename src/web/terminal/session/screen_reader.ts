import { type ITerminalAddon, Terminal } from '@xterm/xterm';
import { watch } from 'vue';
import { locale, t } from '../../locales';
import { useSettingsStore } from '../../stores/settings';

/** Lets a screen reader read the terminal's lines and new output, while the person's settings ask for it. */
export class ScreenReader implements ITerminalAddon {
  private stop = () => {};

  activate(emulator: Terminal): void {
    const settings = useSettingsStore();
    const isWanted = () => settings.stored?.terminal.screenReader === 1;
    this.stop = watch(
      [isWanted, locale],
      ([wanted]) => {
        emulator.options.screenReaderMode = wanted;
        // If the setting is off, the label says how to switch it on.
        const promptLabel = t(wanted ? 'terminal.heard.input' : 'terminal.heard.silent');
        Object.assign(Terminal.strings, { promptLabel, tooMuchOutput: t('terminal.heard.tooMuch') });
        emulator.textarea?.setAttribute('aria-label', promptLabel);
      },
      { immediate: true },
    );
  }

  dispose(): void {
    this.stop();
  }
}
