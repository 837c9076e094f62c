/*
 * Builds the Element Plus rules for the form of a shell profile. Each check runs when its field
 * loses the focus and reads the whole form at that moment, so a change of shell needs no new
 * rules. The platform and the distributions, however, are those of the list that was passed in.
 * Executable and arguments are checked in the form in which `profileOf` saves them.
 */
import type { FormItemRule, FormRules } from 'element-plus';
import { mayInherit } from '../../../rules/shell_environment';
import type { LocalPlatform } from '../../../types/local_profile';
import type { LocalTerminalProfileList } from '../../../types/local_terminal';
import { t } from '../../locales';
import type { TextPath } from '../../locales/paths';
import { argumentsOf, executableOf, type ProfileForm } from './profile_form';

/**
 * Counted in code points after trimming, so an emoji that takes two UTF-16 units counts once.
 */
const MAX_NAME_LENGTH = 32;
const MAX_ALLOWED_NAMES = 64;
export const MAX_ARGUMENTS = 64;
const MAX_ARGUMENT_BYTES = 16_384;

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
const CONTROL = /[\0-\x1f\x7f]/;
/**
 * A drive with a slash, such as `C:\`, or a share with its server, such as `\\server\share`.
 * `C:tools` fails, since it depends on the current folder of that drive.
 */
const WINDOWS_PATH = /^(?:[a-z]:[\\/]|\\\\[^\\/]+[\\/][^\\/]+)/i;

function isWhole(path: string, platform: LocalPlatform | 'wsl'): boolean {
  return !CONTROL.test(path) && (platform === 'win32' ? WINDOWS_PATH.test(path) : path.startsWith('/'));
}

interface Options {
  list: LocalTerminalProfileList;
  /** The WSL distribution that the profile already uses, even if it no longer exists. */
  savedDistribution: string | undefined;
  /** Called when a hidden field is wrong, so that it gets shown. */
  reveal(): void;
}

/** The checks that are possible before the main process looks at the profile's files. */
export function profileRules(form: ProfileForm, { list, savedDistribution, reveal }: Options): FormRules {
  const { platform, wsl } = list;
  type Message = TextPath & `localWorkspace.validation.${string}`;
  // The message is a function because its text can depend on the shell, which may change after the
  // rules are built.
  const rule = (isValid: (form: ProfileForm) => boolean, message: () => Message, isHidden = false) =>
    ({
      trigger: 'blur',
      validator(_, __, report) {
        const holds = isValid(form);
        if (!holds && isHidden) reveal();
        report(holds ? undefined : new Error(t(message())));
      },
    }) satisfies FormItemRule;
  const isWsl = () => form.shell === 'wsl';
  // The folder and variables of a WSL profile belong to Linux, even on `win32`. Its executable is
  // the launcher on this machine, so that rule uses `platform` instead.
  const place = () => (isWsl() ? 'wsl' : platform);
  // Unless WSL is ready this is empty, and only the saved distribution passes.
  const distributions = wsl.status === 'ready' ? wsl.distributions.map(({ name }) => name) : [];

  return {
    name: {
      required: true,
      ...rule(
        ({ name }) =>
          name.trim() !== '' && [...name.trim()].length <= MAX_NAME_LENGTH && !CONTROL.test(name.trim()),
        () => 'localWorkspace.validation.name',
      ),
    },
    executable: {
      required: true,
      ...rule(
        (fields) => isWhole(executableOf(fields, list), platform),
        () => 'localWorkspace.validation.executable',
      ),
    },
    distribution: {
      required: true,
      ...rule(
        ({ distribution }) =>
          distribution !== '' && (distributions.includes(distribution) || distribution === savedDistribution),
        () => 'localWorkspace.validation.distribution',
      ),
    },
    directory: rule(
      ({ directory }) => directory === '' || isWhole(directory, place()),
      () => `localWorkspace.validation.${isWsl() ? 'wslDirectory' : 'directory'}`,
      true,
    ),
    args: rule(
      (fields) => {
        // New rows that are still empty are left out here and don't count towards the limit.
        const args = argumentsOf(fields);
        // The limit is in UTF-8 bytes, not characters: `é` counts as two.
        const bytes = new TextEncoder().encode(args.join('')).length;
        return (
          args.length <= MAX_ARGUMENTS &&
          bytes <= MAX_ARGUMENT_BYTES &&
          !args.some((text) => /[\0\r\n]/.test(text))
        );
      },
      () => 'localWorkspace.validation.args',
      true,
    ),
    allowlist: rule(
      ({ allowlist }) =>
        allowlist.length <= MAX_ALLOWED_NAMES && allowlist.every((name) => mayInherit(name, place())),
      () => `localWorkspace.validation.${isWsl() ? 'wslAllowlist' : 'allowlist'}`,
      true,
    ),
  };
}
