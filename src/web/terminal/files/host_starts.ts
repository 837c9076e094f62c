import type { Starts } from '../../files/remote/use_remote_folder';
import { useSettingsStore } from '../../stores/settings';
import { forgetLastSftpDirectory, readLastSftpDirectory, rememberLastSftpDirectory } from './last_directory';

/**
 * Where the files of a saved host open: in the directory that the person saw last, if the settings ask for
 * that, else in the one that the host's record names.
 */
export function hostStarts(hostId: string): Starts {
  const settings = useSettingsStore();
  const remembers = () => settings.stored?.terminal.sftp.rememberLastDir === 1;
  let remembered: string | undefined;

  return {
    async find() {
      const host = hostId ? await window.terminal.get(hostId) : undefined;
      remembered = remembers() ? await readLastSftpDirectory(hostId) : undefined;
      const chosen = host?.ok ? host.data.homeDir : '';
      // A host's record holds "/" when nobody has chosen a directory.
      return [remembered ?? '', chosen === '/' ? '' : chosen].filter(Boolean);
    },
    async visited(path) {
      if (remembers() && (await rememberLastSftpDirectory(hostId, path))) remembered = path;
    },
    gone(path) {
      if (path !== remembered) return;
      remembered = undefined;
      void forgetLastSftpDirectory(hostId);
    },
  };
}
