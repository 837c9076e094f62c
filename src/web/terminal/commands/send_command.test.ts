/*
 * Runs `sendCommand` with the real choice of targets against three registered panes, and checks
 * which of them were written to and what the person was told. Before sending, each row sets
 * `program`, which the front pane reads when it is asked about its screen.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { t } from '../../locales';
import { CommandScope } from '../../stores/terminal_command';
import { registerPane } from '../pane/pane_registry';
import type { CommandFate } from '../session/command_input';
import { sendCommand } from './send_command';

/**
 * Hoisted because `vi.mock` moves above the imports, where a plain constant wouldn't exist yet.
 * Both kinds of toast share it, so the rows compare the text, not the kind.
 */
const told = vi.hoisted(() => vi.fn());
vi.mock('../../widgets/toasts', () => ({ showErrorToast: told, showSuccessToast: told }));

setActivePinia(createPinia());
const reached: string[] = [];
/** What fills the screen of the pane in front. */
let program: 'none' | 'editor' | 'tmux';
const nothing = () => {};
for (const [name, fate] of [
  ['front', 'running'],
  ['idle', 'running'],
  ['busy', 'waiting'],
] as [string, CommandFate][]) {
  registerPane({
    paneId: name,
    serverKey: name,
    name: () => name,
    isReady: () => true,
    // tmux fills the screen too, but the active pane is kept regardless; only `takesLinesAsText`
    // on the next line makes the editor lose the command.
    isFullScreen: () => name === 'front' && program !== 'none',
    takesLinesAsText: async () => name === 'front' && program === 'editor',
    writeXterm: async () => {
      reached.push(name);
      return fate;
    },
    refit: nothing,
    focus: nothing,
    focusLatest: nothing,
  });
}
beforeEach(() => {
  // Emptied in place, since the panes' `writeXterm` pushes to this same array.
  reached.length = 0;
});

const waits = t('extra.terminal.commandWaits', { names: 'busy' });
/**
 * A waiting pane counts as sent: three panes got the command, and `busy` is named in a second
 * line.
 */
const sentToAll = `${t('localWorkspace.terminal.commandSent', { count: 3 })}\n${waits}`;

test.each([
  ['none', CommandScope.all, ['front', 'idle', 'busy'], sentToAll],
  ['tmux', CommandScope.all, ['front', 'idle', 'busy'], sentToAll],
  [
    'editor',
    CommandScope.all,
    ['idle', 'busy'],
    `${t('extra.terminal.leftOut', { count: 2, names: 'front' })}\n${waits}`,
  ],
  // Whoever chooses this terminal alone means its program.
  ['editor', CommandScope.pane, ['front'], undefined],
] as const)(
  'with %s in front, a command for scope %s goes to %j, and tells where it waits',
  async (inFront, scope, panes, news) => {
    told.mockClear();
    program = inFront;
    await sendCommand('df', { scope, activePaneId: 'front', serverKey: 'front' });
    expect(reached).toEqual(panes);
    // Undefined when no toast was shown, as for a single pane that simply runs the command.
    expect(told.mock.lastCall?.[0]).toBe(news);
  },
);
