/*
 * Runs transactions against a server held in memory, where a plain object gives each path its
 * content. A test hands in the files and a hook, which removing, copying and renaming call with
 * their step and path. The hook can throw, or change the same object as another user would at that
 * moment. Afterwards the whole object is compared, so a temporary file left behind fails a test
 * just as a lost original does.
 */
import { expect, test } from 'vitest';
import {
  executeSftpClipboardTransaction,
  type TransactionAdapter,
  type TransactionItem,
} from './clipboard_transaction';

type Step = keyof TransactionAdapter;

/** A server whose files are their paths' contents. A step can be made to fail, or to come too late. */
function server(files: Record<string, string>, meddle: (step: Step, path: string) => void = () => {}) {
  // One counter serves both purposes. When a copy replaces a target, the new content therefore
  // lies at /incoming0 and the old target at /backup1, and the rows below rely on these names.
  let names = 0;
  const take = (path: string) => {
    const content = files[path];
    if (content === undefined) throw new Error(`${path} is missing`);
    return content;
  };
  // Serves as `removeMoved` too, so the removal of a source reaches the hook as `removePath /s`.
  const removePath = async (path: string) => {
    meddle('removePath', path);
    delete files[path];
  };
  const adapter: TransactionAdapter = {
    createTemporaryPath: async (_, purpose) => `/${purpose}${names++}`,
    async copyPath(path, newPath) {
      // Stands there before the hook runs, so a copy that fails leaves a part behind that the
      // transaction has to remove.
      files[newPath] = 'a part';
      meddle('copyPath', path);
      files[newPath] = take(path);
      return [];
    },
    async renameNoReplace(path, newPath) {
      // Comes before the check, so that what the hook puts at the new path blocks this very
      // rename.
      meddle('renameNoReplace', path);
      if (newPath in files) throw new Error('Failure');
      files[newPath] = take(path);
      delete files[path];
    },
    // As this and `mergeFolder` give false, a target can only be replaced by setting it aside and
    // renaming the new content.
    replaceFile: async () => false,
    canMoveInto: async () => false,
    mergeFolder: async () => false,
    async watchTarget(path) {
      const before = files[path];
      return async () => files[path] === before;
    },
    pathExists: async (path) => path in files,
    removePath,
    requireRemovable: async () => {},
    removeMoved: removePath,
  };
  return { files, adapter };
}

const failing =
  (...steps: string[]) =>
  (step: Step, path: string) => {
    // Only the path that a step starts from counts: `renameNoReplace /incoming0` stops the new
    // content from getting its name, but not a source from being moved to /incoming0.
    if (steps.includes(`${step} ${path}`)) throw new Error('no');
  };

const base: TransactionItem = { operation: 'copy', sourcePath: '/s', targetPath: '/t', allowOverwrite: true };
const move: TransactionItem = { ...base, operation: 'cut' };

// The listed steps fail. Without `copyPath /s`, a cut must get by with renames: /s to /incoming0,
// /t to /backup1, /incoming0 to /t. Without `renameNoReplace /s`, it must copy and then remove /s.
test.each<[string, TransactionItem, string[], Record<string, string>]>([
  ['a copy replaces the whole target', base, [], { '/s': 'new', '/t': 'new' }],
  ['a cut is one rename', move, ['copyPath /s'], { '/t': 'new' }],
  ['a cut to another file system copies', move, ['renameNoReplace /s'], { '/t': 'new' }],
])('%s', async (_, item, steps, after) => {
  const { files, adapter } = server({ '/s': 'new', '/t': 'old' }, failing(...steps));
  expect(await executeSftpClipboardTransaction(item, adapter)).toEqual({
    targetCommitted: true,
    sourceRemoved: item.operation === 'cut',
    unread: [],
    cleanupWarnings: [],
  });
  expect(files).toEqual(after);
});

// What is undone depends on how far a row gets. Before the target is committed, the old one is put
// back. Once it is, as where the source stays, the backup is removed instead.
test.each<[string, TransactionItem, string[], object, Record<string, string>]>([
  [
    'no leave to replace',
    { ...move, allowOverwrite: false },
    [],
    { code: 'target-changed', message: '粘贴目标已发生变化：/t' },
    { '/s': 'new', '/t': 'old' },
  ],
  ['a copy that breaks off', base, ['copyPath /s'], { message: 'no' }, { '/s': 'new', '/t': 'old' }],
  [
    'a copy that gets no name',
    base,
    ['renameNoReplace /incoming0'],
    { message: '安装粘贴目标失败：no', recoveryPath: undefined },
    { '/s': 'new', '/t': 'old' },
  ],
  [
    'a target that stays where it is',
    base,
    ['renameNoReplace /t'],
    { message: '无法隔离原粘贴目标：no' },
    { '/s': 'new', '/t': 'old' },
  ],
  [
    'a cut that works neither way',
    move,
    ['renameNoReplace /s', 'copyPath /s'],
    { message: '移动远端路径失败：no；回退复制失败：no', sourceRemoved: false },
    { '/s': 'new', '/t': 'old' },
  ],
  [
    'a source that stays',
    move,
    ['renameNoReplace /s', 'removePath /s'],
    { message: '目标已写入，但移除来源失败：no', targetCommitted: true, sourceRemoved: false },
    { '/s': 'new', '/t': 'new' },
  ],
  [
    'an old target that can’t come back',
    base,
    ['renameNoReplace /incoming0', 'renameNoReplace /backup1'],
    { message: '安装粘贴目标失败：no；恢复原目标失败：/backup1：no', recoveryPath: '/backup1' },
    { '/s': 'new', '/backup1': 'old' },
  ],
])('%s loses nothing', async (_, item, steps, error, after) => {
  const { files, adapter } = server({ '/s': 'new', '/t': 'old' }, failing(...steps));
  await expect(executeSftpClipboardTransaction(item, adapter)).rejects.toMatchObject(error);
  expect(files).toEqual(after);
});

test('what somebody saves at the target while a copy is on its way stays', async () => {
  const { files, adapter } = server({ '/s': 'new', '/t': 'old' }, (step) => {
    // By now `watchTarget` has noted `old`, so its second look finds a difference before anything
    // is set aside.
    if (step === 'copyPath') files['/t'] = 'theirs';
  });
  const error = { code: 'target-changed', targetCommitted: false };
  await expect(executeSftpClipboardTransaction(base, adapter)).rejects.toMatchObject(error);
  expect(files).toEqual({ '/s': 'new', '/t': 'theirs' });
});

test.each([false, true])(
  'what others put in the way stays, also where replacing is allowed: %s',
  async (allowOverwrite) => {
    const before: Record<string, string> = allowOverwrite ? { '/s': 'new', '/t': 'old' } : { '/s': 'new' };
    const { files, adapter } = server(before, (step, path) => {
      // The name is free at this moment, since /t never existed or has just become /backup1. The
      // rename then meets the other user's file and fails.
      if (step === 'renameNoReplace' && path.startsWith('/incoming')) files['/t'] = 'theirs';
    });
    await expect(executeSftpClipboardTransaction({ ...base, allowOverwrite }, adapter)).rejects.toMatchObject(
      {
        code: 'target-changed',
      },
    );
    // Putting the old target back would need the name that is taken again, so it stays at
    // /backup1.
    const kept = allowOverwrite ? { '/backup1': 'old' } : {};
    expect(files).toEqual({ '/s': 'new', '/t': 'theirs', ...kept });
  },
);
