import { expect, test } from 'vitest';
import type { AgentToolRisk } from '../../../rules/agent_permissions';
import { canonicalAgentArguments, hashAgentArguments } from './argument_hash';
import { isSensitiveFilePath } from './sensitive_paths';
import {
  allowedAgentGrantScopes,
  assertAgentGrantScope,
  hashAgentPermissionArguments,
  normalizeAgentPermissionMode,
} from './tool_permissions';

test('equal arguments have one text, and different ones never share it', () => {
  const text = '{"10":1,"9":null,"a":[{"b":-0,"a":"ü\\n"},null],"__proto__":{"x":1}}';
  expect(canonicalAgentArguments(JSON.parse(text))).toBe(
    '{"9":null,"10":1,"__proto__":{"x":1},"a":[{"a":"ü\\n","b":0},null]}',
  );
  expect(hashAgentArguments(JSON.parse('{"a":1,"__proto__":{"x":1}}'))).not.toBe(
    hashAgentArguments({ a: 1 }),
  );
  expect(hashAgentArguments({ b: [1, 2], a: { d: 1, c: 2 } })).toBe(
    hashAgentArguments({ a: { c: 2, d: 1 }, b: [1, 2] }),
  );
  expect(hashAgentArguments([1, 2])).not.toBe(hashAgentArguments([2, 1]));
});

test('an approved file may be read on, but no other one, and on this machine only as approved', () => {
  const hash = (path: string, offset: number, connectionId = 'server', tool = 'file_read') =>
    hashAgentPermissionArguments(tool, { path, offset, targetRef: { kind: 'terminal', connectionId } });
  expect(hash('/var/log/app.log', 0)).toBe(hash('/var/log/app.log', 9000, 'other', 'file_tail'));
  expect(hash('/var/log/app.log', 0)).not.toBe(hash('/var/log/other.log', 0));
  expect(hash('/a', 0, 'local:1')).not.toBe(hash('/a', 1, 'local:1'));
  expect(hash('/a', 0, 'server', 'file_list')).not.toBe(hash('/a', 1, 'server', 'file_list'));
  const local = (offset: number) =>
    hashAgentPermissionArguments('file_read', { path: '/a', offset, targetRef: { kind: 'local' } });
  expect(local(0)).not.toBe(local(1));
});

test.each([
  [true, '/etc/shadow', '/home/app/.env', '/srv/.env.production', '/root/.netrc', '/a/credentials'],
  [true, '/etc/ssh/ssh_host_ed25519_key', '/etc/ssl/private/server.crt', '/srv/ID_RSA', '/srv/site.PFX'],
  [
    true,
    '/root/.git-credentials',
    '/home/me/.pgpass',
    '/home/me/.bash_history',
    '/root/.my.cnf',
    '/proc/7/environ',
  ],
  [true, '/etc/letsencrypt/live/shop/privkey.pem', '/home/me/.mozilla/firefox/a.default/key4.db'],
  [
    false,
    '/etc/letsencrypt/live/shop/fullchain.pem',
    '/etc/nginx/nginx.conf',
    '/srv/shop/history',
    '/etc/passwd',
  ],
  [true, 'C:\\Users\\a\\.ssh\\known_hosts', undefined, 7],
  [
    true,
    '/proc/7/task/8/environ',
    '/proc/self/mem',
    '/home/me/.config/rclone/rclone.conf',
    '/backup/me/.config/kv-term/config.json',
    '/etc/rclone.conf',
  ],
  [
    true,
    '/srv/id_rsa.bak',
    '/srv/shop/.env~',
    '/srv/shop/.env.old',
    '/srv/.id_ed25519.swp',
    '/srv/site.key.2',
  ],
  [
    true,
    '/var/backups/shadow.bak',
    '/run/secrets/db',
    '/srv/shop/secrets/db_password.txt',
    '/srv/ca-key.pem',
  ],
  [false, '/etc/ssl/certs/ca-certificates.crt', '/etc/ssl/certs/Root_1.pem', '/etc/nginx/private/allow.conf'],
  [true, '/home/me/project/secrets/db.yml', '/srv/shop/private', 'secrets/a.json', 'C:\\me\\Private\\a.txt'],
  [true, '/home/me/Documents/passwords.txt', '/home/me/Chrome Passwords.csv', '/home/me/服务器密码.xlsx'],
  // To work on a project, one reads its code, and what it says about passwords.
  [false, '/home/me/project/src/secrets/store.ts', '/srv/shop/docs/reset-password.md', 'private', 'secrets'],
  [false, '/srv/www/secrets', '/srv/www/secrets/index.html', '/srv/shop/.env.example', '/home/a/.ssh/a.pub'],
  [false, '/etc/apt/keyrings/docker.gpg', '/etc/pam.d/common-password'],
  [true, '/home/me/.local/share/keyrings/login.keyring'],
  [false, '/var/log/app.log', '/etc/sudoers.d/a', '/srv/id_rsa.pub', '/srv/.environment', '/srv/keys/a'],
])('whether a file is likely to hold secrets: %s', (expected, ...paths) => {
  for (const path of paths) expect([path, isSensitiveFilePath(path)]).toEqual([path, expected]);
});

test('what an approval can cover', () => {
  const scopes = ['once', 'call_signature'] as const;
  expect(allowedAgentGrantScopes('file_read', { path: '/home/app/.env' }, scopes)).toEqual(['once']);
  expect(allowedAgentGrantScopes('file_read', 'no record', scopes)).toEqual(['once']);
  expect(allowedAgentGrantScopes('file_read', { path: '/var/log/app.log' }, scopes)).toEqual(scopes);
  expect(allowedAgentGrantScopes('file_read', { path: '/home/app/.env' })).toBeUndefined();
  expect(allowedAgentGrantScopes('a', {}, [...scopes, 'tool_run'], 'high_impact')).toEqual(['once']);
});

test.each<[AgentToolRisk, string, string, string, string?]>([
  ['controlled', 'file_read', '/var/log/app.log', 'tool_run', '此操作只能允许一次，或允许完全相同的操作'],
  ['controlled', 'file_read', '/var/log/app.log', 'call_signature'],
  ['controlled', 'file_read', '/etc/shadow', 'call_signature', '可能含有密码或密钥的文件只能允许一次'],
  ['controlled', 'file_read', '/etc/shadow', 'once'],
  ['controlled', 'service_status', '', 'tool_run'],
  ['write', 'file_patch', '/a', 'tool_run', '此操作只能允许一次，或允许完全相同的操作'],
  ['write', 'file_patch', '/a', 'call_signature'],
  ['destructive', 'terminal_exec', '', 'tool_run', '可能造成破坏的操作只能允许一次'],
  ['destructive', 'terminal_exec', '', 'call_signature', '可能造成破坏的操作只能允许一次'],
  ['destructive', 'terminal_exec', '', 'once'],
  ['read', 'service_status', '', 'always', '不能授权这么久'],
])('%s tool %s on %j, approved %s: %s', (risk, tool, path, scope, refusal) => {
  const check = () => assertAgentGrantScope(risk, scope, tool, { path });
  if (refusal) expect(check).toThrow(refusal);
  else check();
});

test('a call on this machine follows its own rules', () => {
  expect(() => assertAgentGrantScope('read', 'tool_run', 'a', {}, 'bounded_mutation', ['tool_run'])).toThrow(
    'LOCAL_AGENT_PERMISSION_DENIED',
  );
});

test('a mode that is none asks first', () => {
  expect(['auto', 'AUTO', '', 1, undefined].map(normalizeAgentPermissionMode)).toEqual([
    'auto',
    'confirm',
    'confirm',
    'confirm',
    'confirm',
  ]);
});
