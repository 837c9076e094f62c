import type { RemoteEntry } from '../../types/remote_file';

/** A server that exists only here, for dialogs that ask one. */
const TEXT = `server {
  listen 80;
  server_name example.com;
  root /srv/www;
}
`;

const entries: RemoteEntry[] = ['releases', 'shared', 'index.html', 'deploy.sh'].map((filename, place) => ({
  filename,
  longname: '',
  attrs: { size: 4096, uid: 33, gid: 33, mode: 0o755, atime: 1_780_000_000, mtime: 1_780_000_000 },
  atime: '2026-05-28 20:26:40',
  mtime: '2026-05-28 20:26:40',
  type: place < 2 ? 'directory' : 'file',
  modeStr: place < 2 ? 'drwxr-xr-x' : '-rwxr-xr-x',
  user: 'www-data',
  group: 'www-data',
  mode: '755',
}));

const ok = async <T>(data: T) => ({ ok: true, data });

export const sampleServer = {
  readdir: () => ok(entries),
  create: async () => ({ ok: false, error: '文件或目录已存在' }),
  readFile: (_: string, path: string) => ok(path.endsWith('.log') ? TEXT.repeat(12_000) : TEXT),
  writeFile: () => ok(null),
  getUsers: () =>
    ok([
      { user: 'root', uid: 0, gid: 0, gecos: '', home: '/root', shell: '/bin/bash' },
      { user: 'www-data', uid: 33, gid: 33, gecos: '', home: '/srv/www', shell: '/usr/sbin/nologin' },
    ]),
  updateFilePermissions: () => ok(null),
  attr: (_: string, path: string) =>
    ok({
      name: path.split('/').at(-1),
      path,
      size: 4096,
      type: 'directory',
      mode: '2775',
      atime: '2026-05-28 20:26:40',
      mtime: '2026-05-28 20:26:40',
      user: 'www-data',
      group: 'www-data',
      uid: 33,
      gid: 33,
    }),
};
