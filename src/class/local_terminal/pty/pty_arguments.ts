import { win32 } from 'node:path';
import type { LocalTerminalLaunch } from './types';

/**
 * The form in which the library gets a program's arguments: either a list, which it quotes by the rules of C
 * programs, or one text, which it leaves alone. CMD has its own rules, so its command is given as text.
 */
export function buildLocalTerminalPtyArguments(
  launch: Pick<LocalTerminalLaunch, 'platform' | 'executable' | 'args'>,
): string[] | string {
  const { platform, executable, args } = launch;
  if (platform !== 'win32' || win32.basename(executable).toLowerCase() !== 'cmd.exe') return args;
  const mode = args.findIndex((argument) => /^\/[ck]$/i.test(argument));
  const switches = args.slice(0, mode);
  const single = mode >= 0 && mode === args.length - 2;
  if (!single || !switches.every((argument) => /^\/(?:[adqsu]|[efv]:(?:on|off))$/i.test(argument)))
    return args;
  return args.join(' ');
}
