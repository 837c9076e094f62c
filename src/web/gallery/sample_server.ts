/*
 * Answers file and draft calls from maps in memory, without a real server. A text that is written
 * replaces the built-in one for its path, and later reads return it. Folder listings and
 * attributes are fixed and don't follow what was written.
 */
import type { RemoteAttributes, RemoteEntry } from '../../types/remote_file';
import { TEXT_CHANGED } from '../../types/remote_text';
import type { ServerTextDraft } from '../../types/server_text';

/** A sample server for the gallery. It keeps the texts that are written to it. */
const SITE = 'server {\n  listen 80;\n  server_name example.com;\n}\n';
const TIME = '2026-05-28 20:26:40';

const texts = new Map<string, string>();
const rights = new Map<string, unknown[]>();

const ok = async <T>(data: T) => ({ ok: true, data });

function entry(filename: string, type: RemoteEntry['type']): RemoteEntry {
  const attrs = { size: 4096, uid: 33, gid: 33, mode: 0o755, atime: 1_780_000_000, mtime: 1_780_000_000 };
  const owner = { user: 'www-data', group: 'www-data' };
  return {
    filename,
    type,
    attrs,
    ...owner,
    longname: '',
    atime: TIME,
    mtime: TIME,
    modeStr: '',
    mode: '755',
  };
}

function attributes(path: string): RemoteAttributes {
  const owner = { user: 'www-data', group: 'www-data', uid: 33, gid: 33 };
  const name = path.split('/').at(-1) ?? '';
  // Paths that end in "shared" get a mode with a fourth digit set, so "/srv/shared" has 2775 and
  // "/srv/releases" has 0755.
  const mode = path.endsWith('shared') ? '2775' : '0755';
  return { name, path, size: 4096, type: 'directory', mode, ...owner, atime: TIME, mtime: TIME };
}

/** The drafts of what is typed, until the page is closed. */
const drafts = new Map<string, ServerTextDraft>();

export const sampleTexts = {
  readDraft: (draftId: string) => ok(drafts.get(draftId) ?? null),
  // Reversed, so the draft that was added last comes first. Saving a known draft again keeps its
  // place, as a Map doesn't move existing keys.
  listDrafts: () => ok([...drafts.values()].toReversed()),
  saveDraft: (draft: ServerTextDraft) => ok(void drafts.set(draft.draftId, draft)),
  discardDraft: (draftId: string) => ok(void drafts.delete(draftId)),
};

export const sampleServer = {
  texts,
  /** The rights that were last requested for each path. */
  rights,
  readdir: () =>
    ok([entry('releases', 'directory'), entry('shared', 'directory'), entry('deploy.sh', 'file')]),
  create: async () => ({ ok: false, error: '文件或目录已存在' }),
  // Log files are a megabyte long.
  readFile: (_: string, path: string) =>
    ok(texts.get(path) ?? (path.endsWith('.log') ? SITE.repeat(2 ** 20 / SITE.length) : SITE)),
  async writeFile(_: string, path: string, text: string, loaded?: string[]) {
    const current = texts.get(path);
    // A conflict needs a list of loaded texts and an earlier write whose text isn't in that list.
    // If "b" was written and loaded is ["a"], the call fails with TEXT_CHANGED; for a path that
    // was never written it succeeds.
    const isChanged = loaded && current !== undefined && !loaded.includes(current);
    if (isChanged) return { ok: false, error: '', code: TEXT_CHANGED };
    texts.set(path, text);
    return ok(null);
  },
  writeNewFile(_: string, path: string, text: string) {
    texts.set(path, text);
    return ok(null);
  },
  /** Sessions "1" and "2" lead to the same server. */
  serverOf: (id: string) => ok(id.startsWith('other') ? 'other' : 'web'),
  attr: (_: string, path: string) => ok(attributes(path)),
  getUsers: () =>
    ok([
      { user: 'root', uid: 0, gid: 0, gecos: '', home: '/root', shell: '/bin/bash' },
      { user: 'www-data', uid: 33, gid: 33, gecos: '', home: '/srv/www', shell: '/usr/sbin/nologin' },
    ]),
  updateFilePermissions(_: string, path: string, ...asked: unknown[]) {
    // Only the latest request for a path is kept, and attr goes on reporting the fixed mode.
    rights.set(path, asked);
    return ok(null);
  },
};
