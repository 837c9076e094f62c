/*
 * Checks how a path is reduced to the area that a person approves, how an area is turned into a
 * stored mark, and which areas a tool call changes. The calls go through the built-in tool
 * catalogue, so a changed risk or path use of a tool can change the results here.
 */
import { expect, test } from 'vitest';
import { createBuiltinAgentTools } from '../tools/catalogue';
import { areaOf, areasChangedBy, markOfArea } from './changed_areas';

// The path is normalized first, then the first folder that doesn't hold several unrelated things
// is taken. For `/etc/nginx/conf.d/shop.conf`, `/etc` is passed over and `/etc/nginx` is the
// answer. Undefined means that even the full path is such a folder. With the home `/people/me`,
// both `/people` and the home itself are passed over, which gives `/people/me/api`.
test.each<[path: string, area: string | undefined, ownHome?: string]>([
  ['/srv/shop/dist/main.js', '/srv/shop'],
  ['/srv/shop/', '/srv/shop'],
  ['/srv/shop', '/srv/shop'],
  ['/srv/shop/../../etc/nginx/nginx.conf', '/etc/nginx'],
  ['/etc/nginx/conf.d/shop.conf', '/etc/nginx'],
  ['/etc/hosts', '/etc/hosts'],
  ['/data/shop/a', '/data'],
  ['/home/me/api/src/a.ts', '/home/me/api'],
  ['/home/me/a.py', '/home/me/a.py'],
  ['/root/jobs/a', '/root/jobs'],
  ['/var/home/me/api/a', '/var/home/me/api'],
  ['/var/www/shop/index.html', '/var/www/shop'],
  ['/var/lib/app/a', '/var/lib/app'],
  ['/var/spool/a', '/var/spool'],
  ['/usr/local/share/a', '/usr/local/share'],
  ['/tmp/build/a', '/tmp/build'],
  ['/media/me/stick/shop/a', '/media/me/stick/shop'],
  ['/Users/me/api/a', '/Users/me/api'],
  ['/private/etc/nginx/a', '/private/etc/nginx'],
  ['/srv/a\\b/c', '/srv/a\\b'],
  ['C:\\Users\\me\\Api\\a.ts', 'C:\\Users\\me\\Api'],
  ['C:\\Users\\me\\Api\\..\\Other\\a.ts', 'C:\\Users\\me\\Other'],
  ['D:\\shop\\a', 'D:\\shop'],
  ['\\\\nas\\work\\shop\\a', '\\\\nas\\work\\shop'],
  ['/mnt/c/Users/me/api/a', '/mnt/c/Users/me/api'],
  ['/people/me/api/a', '/people/me/api', '/people/me'],
  ['C:\\data\\me\\api\\a', 'C:\\data\\me\\api', 'C:\\data\\me'],
  ['/', undefined],
  ['/srv', undefined],
  ['/srv/..', undefined],
  ['/home/me', undefined],
  ['C:\\', undefined],
  ['C:\\Users\\me', undefined],
])('%s belongs to %s', (path, area, ownHome) => {
  // The area is cut from the normalized path, so it keeps the backslashes and capitals of a
  // Windows path.
  expect(areaOf(path, ownHome)).toBe(area);
});

test('an area is known by its machine and path, and only on Windows do capitals make no difference', () => {
  expect(markOfArea('C:\\Users\\Me\\API')).toBe(markOfArea('c:/users/me/api'));
  expect(markOfArea('/srv/Shop')).not.toBe(markOfArea('/srv/shop'));
  expect(markOfArea('/srv/shop', 'one')).not.toBe(markOfArea('/srv/shop', 'other'));
});

const SITE = { kind: 'ftp', connectionId: 'a' };

// An empty list means that there is nothing to ask about, while a list with undefined means a
// change in a folder that holds several areas. A new `/tmp/a` is harmless, but with
// `expectedSha256` it replaces a file and counts. Notes such as `plan.md` are exempt only when new
// and right in the home. On a site, `/index.html` belongs to `/`, but a rename keeps `/shop` and
// `/old` apart, since these may be folders.
test.each<[string, Record<string, unknown>, areas: (string | undefined)[]]>([
  ['file_write_atomic', { path: '/srv/shop/a', content: '' }, ['/srv/shop']],
  ['file_rename', { oldPath: '/srv/shop/a', newPath: '/opt/jobs/a' }, ['/srv/shop', '/opt/jobs']],
  ['file_rename', { oldPath: '/srv/shop/a', newPath: '/srv/shop/b' }, ['/srv/shop']],
  ['file_chmod', { path: '/srv/shop/a', mode: '755' }, ['/srv/shop']],
  ['file_chmod', { path: '/srv', mode: '755' }, [undefined]],
  ['file_upload_artifact', { path: '/srv/shop/a', artifactId: 'a' }, ['/srv/shop']],
  ['resource_copy', { sourcePath: '/srv/a', destinationPath: '/opt/jobs/a' }, ['/opt/jobs']],
  ['local_file_write_atomic', { path: '/srv/shop/a', content: '' }, ['/srv/shop']],
  // An empty folder harms nobody, what is taken back was there before, and a deletion has a question of its own.
  ['file_mkdir', { path: '/srv/shop/a' }, []],
  ['file_rollback', { changeId: 'a' }, []],
  ['local_file_rollback', { changeId: 'a', path: '/srv/shop/a' }, []],
  ['file_delete', { path: '/srv/shop/a' }, []],
  ['file_read', { path: '/srv/shop/a' }, []],
  ['file_write_atomic', { path: '/tmp/a', content: '' }, []],
  ['file_write_atomic', { path: '/tmp/a', content: '', expectedSha256: '0' }, ['/tmp/a']],
  ['file_rename', { oldPath: '/srv/shop/a', newPath: '/tmp/a' }, ['/srv/shop', '/tmp/a']],
  ['file_write_atomic', { path: '/tmp/build/a', content: '' }, ['/tmp/build']],
  ['native_file_create', { path: '/home/me/plan.md' }, []],
  ['file_write_atomic', { path: '/home/me/plan.py', content: '' }, ['/home/me/plan.py']],
  ['file_patch_atomic', { path: '/home/me/plan.md', operations: [] }, ['/home/me/plan.md']],
  ['file_write_atomic', { path: '/home/me/api/plan.md', content: '' }, ['/home/me/api']],
  ['ftp_write_guarded', { path: '/index.html', targetRef: SITE }, ['/']],
  ['ftp_patch', { path: '/shop/index.html', targetRef: SITE }, ['/shop']],
  ['ftp_rename', { oldPath: '/shop', newPath: '/old', targetRef: SITE }, ['/shop', '/old']],
])('%s with %j changes %j', (name, args, areas) => {
  const tool = createBuiltinAgentTools().get(name);
  // Without a tool of that name the value is undefined, which equals no list, so a misspelt name
  // fails.
  expect(tool && areasChangedBy({ tool, arguments: args })).toEqual(areas);
});
