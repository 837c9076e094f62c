import { suggestedVariables } from '../../../rules/shell_environment';
import type { LocalPlatform, LocalProfile, LocalShell } from '../../../types/local_profile';
import type { LocalTerminalProfileEntry, LocalTerminalProfileList } from '../../../types/local_terminal';

export interface ArgumentRow {
  id: number;
  text: string;
  /**
   * Whether the argument was added in this form. If it stays empty, it is left out, while an empty one that
   * was saved is kept.
   */
  isNew: boolean;
}

/** A shell profile while it is edited. */
export interface ProfileForm {
  name: string;
  shell: LocalShell;
  executable: string;
  /** Only used for WSL. */
  distribution: string;
  args: ArgumentRow[];
  /** The folder in which the shell starts; empty for the home folder. */
  directory: string;
  environment: LocalProfile['environment'];
  allowlist: string[];
  enabled: boolean;
  isDefault: boolean;
}

let lastRow = 0;

export function argumentRow(text = '', isNew = true): ArgumentRow {
  lastRow += 1;
  return { id: lastRow, text, isNew };
}

export function shellsOf(platform: LocalPlatform): LocalShell[] {
  return platform === 'win32' ? ['powershell', 'cmd', 'wsl', 'custom'] : ['posix', 'powershell', 'custom'];
}

export const variablesFor = ({ shell }: ProfileForm, platform: LocalPlatform) =>
  suggestedVariables(shell === 'wsl' ? 'wsl' : platform);

/** The path where a shell was found on this machine. */
function suggestExecutable(shell: LocalShell, { profiles, wsl }: LocalTerminalProfileList): string {
  if (shell === 'custom') return '';
  const found = profiles.filter((one) => one.shell === shell && one.availability.status === 'available');
  const detected = found.find(({ source }) => source === 'detected');
  const launcher = shell === 'wsl' && wsl.status !== 'unsupported' ? wsl.executable : null;
  return detected?.executable ?? launcher ?? found[0]?.executable ?? '';
}

/** The path of the shell. The WSL launcher may have been found only after the form was opened. */
export function executableOf({ shell, executable }: ProfileForm, list: LocalTerminalProfileList): string {
  return executable || (shell === 'wsl' ? suggestExecutable(shell, list) : '');
}

export function profileForm(
  profile: LocalTerminalProfileEntry | undefined,
  list: LocalTerminalProfileList,
): ProfileForm {
  const shell = profile?.shell ?? (list.platform === 'win32' ? 'powershell' : 'posix');
  const args = profile?.args.map((text) => argumentRow(text, false)) ?? [];
  return {
    name: profile?.name ?? '',
    shell,
    executable: profile?.executable ?? suggestExecutable(shell, list),
    distribution: profile?.distribution ?? '',
    args: args.length > 0 || shell === 'wsl' ? args : [argumentRow()],
    directory: profile?.directory ?? '',
    environment: profile?.environment ?? 'inherit',
    allowlist: [...(profile?.allowlist ?? [])],
    enabled: profile?.enabled ?? true,
    isDefault: false,
  };
}

/**
 * Changes the shell. Between WSL and this machine's own shells, all fields except the name change their
 * meaning, so they are reset.
 */
export function changeShell(form: ProfileForm, shell: LocalShell, list: LocalTerminalProfileList): void {
  const { shell: before } = form;
  form.shell = shell;
  if (shell !== 'custom' || before === 'wsl') form.executable = suggestExecutable(shell, list);
  if ((shell === 'wsl') === (before === 'wsl')) return;
  const { wsl } = list;
  const distributions = wsl.status === 'ready' ? wsl.distributions : [];
  Object.assign(form, {
    distribution: (shell === 'wsl' && distributions.find(({ isDefault }) => isDefault)?.name) || '',
    args: shell === 'wsl' ? [] : [argumentRow()],
    directory: '',
    environment: shell === 'wsl' ? 'minimal' : 'inherit',
    allowlist: [],
  });
}

export const argumentsOf = ({ args }: ProfileForm) =>
  args.filter(({ text, isNew }) => !isNew || text !== '').map(({ text }) => text);

export function profileOf(form: ProfileForm, list: LocalTerminalProfileList): LocalProfile {
  const { shell, distribution, directory, environment, allowlist, enabled } = form;
  return {
    name: form.name.trim(),
    platform: list.platform,
    shell,
    executable: executableOf(form, list),
    args: argumentsOf(form),
    directory: directory || null,
    environment,
    allowlist: environment === 'allowlist' ? [...allowlist] : [],
    enabled,
    ...(shell === 'wsl' && { distribution }),
  };
}
