import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { FileFilter, OpenDialog, SaveDialog } from '../../types';
import { type RunTool, ToolError } from '../tools';
import type { Dialogs, Message } from './types';

/**
 * The arguments for a dialog program. Each of these programs prints one chosen path per line, and fails when
 * the person cancels.
 */
interface DialogTool {
  command: string;
  tell(message: Message): string[];
  open(dialog: OpenDialog): string[];
  save(dialog: SaveDialog, path: string): string[];
}

const patterns = ({ extensions }: FileFilter) =>
  extensions.map((one) => (one === '*' ? '*' : `*.${one}`)).join(' ');
const gtkFilters = (filters: FileFilter[] = []) =>
  filters.map((filter) => `--file-filter=${filter.name} | ${patterns(filter)}`);
const qtFilters = (filters: FileFilter[] = []) =>
  filters.map((filter) => `${filter.name} (${patterns(filter)})`).join('\n');

const zenity: DialogTool = {
  command: 'zenity',
  tell: ({ title, text, button }) => [
    '--error',
    '--no-markup',
    `--title=${title}`,
    `--text=${text}`,
    `--ok-label=${button}`,
  ],
  open: ({ title, folders, several, filters, startFolder }) => [
    '--file-selection',
    `--title=${title}`,
    ...(startFolder ? [`--filename=${startFolder}/`] : []),
    '--separator=\n',
    ...(folders ? ['--directory'] : []),
    ...(several ? ['--multiple'] : []),
    ...gtkFilters(filters),
  ],
  save: ({ title, filters }, path) => [
    '--file-selection',
    '--save',
    '--confirm-overwrite',
    ...(title ? [`--title=${title}`] : []),
    `--filename=${path}`,
    ...gtkFilters(filters),
  ],
};

/** yad takes nearly the same options as zenity, and needs far fewer packages. */
const yad: DialogTool = {
  command: 'yad',
  tell: ({ title, text, button }) => [
    '--center',
    '--image=dialog-error',
    '--no-markup',
    `--title=${title}`,
    `--text=${text}`,
    `--button=${button}:0`,
  ],
  open: (dialog) => ['--file', '--width=900', '--height=600', ...zenity.open(dialog).slice(1)],
  save: (dialog, path) => ['--file', '--width=900', '--height=600', ...zenity.save(dialog, path).slice(1)],
};

const kdialog: DialogTool = {
  command: 'kdialog',
  tell: ({ title, text }) => ['--title', title, '--error', text],
  open: ({ title, folders, several, filters, startFolder = homedir() }) => [
    '--title',
    title,
    ...(several ? ['--multiple', '--separate-output'] : []),
    ...(folders
      ? ['--getexistingdirectory', startFolder]
      : ['--getopenfilename', startFolder, qtFilters(filters)]),
  ],
  save: ({ title = '', filters }, path) => ['--title', title, '--getsavefilename', path, qtFilters(filters)],
};

/**
 * The dialogs on Linux. Files are chosen through the desktop's own service, if there is one. For everything
 * else, and without that service, the first installed dialog program is used.
 */
export class LinuxDialogs implements Dialogs {
  private readonly tools: DialogTool[];

  constructor(
    private readonly run: RunTool,
    desktop = process.env.XDG_CURRENT_DESKTOP,
  ) {
    this.tools = desktop?.includes('KDE') ? [kdialog, zenity, yad] : [zenity, yad, kdialog];
  }

  async tell(message: Message): Promise<void> {
    await this.show((tool) => tool.tell(message));
  }

  async open(dialog: OpenDialog, parent: string, signal?: AbortSignal): Promise<string[]> {
    const { openThroughPortal } = await import('./portal');
    const chosen = await openThroughPortal(dialog, parent, signal);
    return chosen ?? paths(await this.show((tool) => tool.open(dialog), signal));
  }

  async save(dialog: SaveDialog, parent: string, signal?: AbortSignal): Promise<string[]> {
    const { saveThroughPortal } = await import('./portal');
    const chosen = await saveThroughPortal(dialog, parent, signal);
    const path = resolve(homedir(), dialog.defaultPath);
    return chosen ?? paths(await this.show((tool) => tool.save(dialog, path), signal));
  }

  /**
   * Shows a dialog and returns what the program prints; null when the person cancelled it, or the program was
   * ended.
   */
  private async show(choose: (tool: DialogTool) => string[], signal?: AbortSignal): Promise<string | null> {
    for (const tool of this.tools) {
      try {
        return await this.run(tool.command, choose(tool), { signal });
      } catch (error) {
        if (!(error instanceof ToolError && error.isMissing)) return null;
      }
    }
    throw new Refusal(say('NO_DIALOG_PROGRAM'));
  }
}

/** Splits the output into paths. A name can contain line breaks, but every path begins with a slash. */
function paths(output: string | null): string[] {
  return (output ?? '')
    .replace(/\n$/, '')
    .split(/\n(?=\/)/)
    .filter(Boolean);
}
