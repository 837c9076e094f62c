/*
 * Checks which addresses count as the root of a site, and that a path can't turn a link to the
 * account site into one to another host.
 */
import { expect, test } from 'vitest';
import { requireHttpsRootOrigin, userSiteUrl } from './sites';

test.each([
  ['https://a.example', 'https://a.example'],
  ['https://a.example:8443/?', 'https://a.example:8443'],
  ['a.example', '必须是有效的 HTTPS 根地址'],
  ['http://a.example', '必须是无凭据、无路径的 HTTPS 根地址'],
  ['https://me@a.example', '必须是无凭据、无路径的 HTTPS 根地址'],
  ['https://a.example/path', '必须是无凭据、无路径的 HTTPS 根地址'],
  ['https://a.example/?a', '必须是无凭据、无路径的 HTTPS 根地址'],
  ['https://a.example/#a', '必须是无凭据、无路径的 HTTPS 根地址'],
])('the root of %s', (value, expected) => {
  // `expected` is either the origin or the end of the error message, told apart by its start.
  if (expected.startsWith('https:')) expect(requireHttpsRootOrigin('site', value)).toBe(expected);
  else expect(() => requireHttpsRootOrigin('site', value)).toThrow(`site ${expected}`);
});

test('links into the account site never lead elsewhere', () => {
  expect(new URL(userSiteUrl('/login?a=1')).pathname).toBe('/login');
  for (const path of ['login', '//evil.example', 'https://evil.example'])
    expect(() => userSiteUrl(path)).toThrow('单个斜杠');
  // This passes the check for a single slash, but the URL parser reads it as "//evil.example", so
  // the comparison of origins must catch it.
  expect(() => userSiteUrl('/\\evil.example')).toThrow('其他站点');
});
