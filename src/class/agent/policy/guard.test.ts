import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { createBuiltinAgentTools } from '../tools/catalogue';
import { guardCall } from './guard';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

const tools = createBuiltinAgentTools();
function guard(name: string, args: Record<string, unknown>) {
  const tool = tools.get(name);
  if (!tool) throw new Error(name);
  return guardCall({ tool, arguments: args });
}

test("the program's own data is closed to every tool that names a path, wherever it works", () => {
  const own = join(handles.userData, 'config.json');
  const uses = tools.descriptions().flatMap(({ name }) => {
    const { paths = {} } = tools.get(name) ?? {};
    return Object.entries(paths).map(([argument, use]) => ({ name, argument, use }));
  });
  const open = uses.filter(({ name, argument }) => guard(name, { [argument]: own }) !== 'deny');
  expect(open).toEqual([{ name: 'ssh_network_probe', argument: 'path', use: 'no file' }]);
  expect(guard('file_list', { path: handles.userData })).toBe('deny');
  expect(guard('file_list', { path: `${handles.userData}s` })).toBeUndefined();
  // Under another name it could be read.
  const above = join(handles.userData, '..');
  expect(guard('file_rename', { oldPath: above, newPath: '/new' })).toBe('ask');
  expect(guard('file_list', { path: above })).toBeUndefined();
});

test.each<[string, Record<string, unknown>, ReturnType<typeof guardCall>]>([
  ['file_rename', { oldPath: '/srv/junk', newPath: '/srv/shop.db', overwrite: true }, 'ask'],
  ['file_rename', { oldPath: '/srv/new', newPath: '/srv/old' }, undefined],
  ['ftp_write_guarded', { path: '/www/index.html', overwrite: true }, 'ask'],
  ['ftp_upload_artifact', { path: '/www/index.html', overwrite: true }, 'ask'],
  ['resource_copy', { sourcePath: '/a', destinationPath: '/b', overwrite: true }, 'ask'],
  ['ftp_write_guarded', { path: '/www/new.html' }, undefined],
  ['file_write_atomic', { path: '/etc/nginx/nginx.conf' }, undefined],
  ['file_patch_atomic', { path: '/etc/nginx/sites-available/shop' }, undefined],
  ['file_write_atomic', { path: '/home/me/.bashrc' }, 'ask'],
  ['native_file_create', { path: '/home/me/.config/autostart/x.desktop' }, 'ask'],
  ['local_file_write_atomic', { path: 'C:\\Users\\me\\Documents\\PowerShell\\profile.ps1' }, 'ask'],
  ['file_patch_atomic', { path: '/etc/pam.d/sshd' }, 'ask'],
  ['file_upload_artifact', { path: '/srv/shop/.git/hooks/post-merge' }, 'ask'],
  ['ftp_mkdir', { path: '/home/me/.ssh' }, 'ask'],
  ['file_rename', { oldPath: '/home/me/.ssh', newPath: '/home/me/old' }, 'ask'],
  ['file_rename', { oldPath: '/home/me/keys', newPath: '/home/me/.ssh' }, 'ask'],
  ['file_chmod', { path: '/home/me', mode: '000' }, 'ask'],
  ['file_chmod', { path: '/etc', mode: '777' }, 'ask'],
  ['file_chmod', { path: '/srv/people/me', mode: '0000' }, 'ask'],
  ['file_chmod', { path: '/srv/shop/uploads', mode: '755' }, undefined],
  ['file_write_atomic', { path: '/etc/logrotate.d/nginx' }, undefined],
  ['file_write_atomic', { path: '/etc/php/8.2/fpm/pool.d/www.conf' }, undefined],
  ['file_read', { path: '/home/me/.bashrc' }, undefined],
  ['file_read', { path: '/srv/shop/.env' }, 'ask'],
  ['file_search', { path: '/srv/shop/.env', query: 'PORT' }, 'ask'],
  ['resource_compare', { leftPath: '/srv/shop/.env.example', rightPath: '/srv/shop/.env' }, 'ask'],
  ['resource_copy', { sourcePath: '/root/.git-credentials', destinationPath: '/srv/a' }, 'ask'],
  ['ftp_read', { path: '/.htpasswd' }, 'ask'],
  ['file_rename', { oldPath: '/srv/shop/site.key', newPath: '/srv/shop/n.txt' }, 'ask'],
  ['file_stat', { path: '/srv/shop/.env' }, undefined],
  ['file_tail', { path: '/var/log/nginx/error.log' }, undefined],
])('%s with %j: %s', (name, args, answer) => {
  expect(guard(name, args)).toBe(answer);
});
