import { setTimeout as wait } from 'node:timers/promises';
import { accessByKey, type SshServer } from '../test/peers/sshd';
import type { MeasuredProgram } from './measured_program';

/** The terminal that has the focus, with a person's keys on one side and drawn lines on the other. */
export interface TypedPane {
  press(key: string): Promise<string>;
  /** From the last key that the action presses until a line with exactly this text is drawn. */
  timeDrawn(line: string, act: () => Promise<unknown>): Promise<number>;
}

interface Watch {
  pressedAt: number;
  drawn: Promise<number>;
}

/** As a person does it, from the list of servers. */
export async function openTypedPane(program: MeasuredProgram, server: SshServer): Promise<TypedPane> {
  await program.run(async (access) => {
    await window.terminal.add({ ...access, name: 'bench', osType: 0 });
    setTimeout(() => location.reload());
  }, accessByKey(server));
  await wait(3000);
  await program.run(async () => {
    const row = [...document.querySelectorAll('*')].findLast((one) => one.textContent?.trim() === 'bench');
    row?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
    addEventListener('keydown', ({ timeStamp }) => Object.assign(window, { pressedAt: timeStamp }), true);
  }, null);
  await wait(3000);
  return {
    press: (key) => program.display.run('xdotool', 'key', key),
    async timeDrawn(line, act) {
      await program.run(watchLine, line);
      await act();
      return program.run(() => (window as unknown as Watch).drawn, null);
    },
  };
}

/** Runs in the page. */
function watchLine(text: string): void {
  const watch = window as unknown as Watch;
  watch.pressedAt = 0;
  watch.drawn = new Promise((resolve) => {
    const rows = document.activeElement?.closest('.xterm')?.querySelector('.xterm-rows');
    if (!rows) throw new Error('No terminal has the focus.');
    const observer = new MutationObserver(() => {
      if (watch.pressedAt === 0 || ![...rows.children].some((row) => row.textContent?.trimEnd() === text))
        return;
      observer.disconnect();
      // The picture is drawn right after this turn.
      setTimeout(() => resolve(performance.now() - watch.pressedAt));
    });
    observer.observe(rows, { childList: true, characterData: true, subtree: true });
  });
}
