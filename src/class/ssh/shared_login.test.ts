/*
 * Checks which of several logins at one place is found, before and after the newest leaves.
 */
import { expect, test } from 'vitest';
import { ssh2 } from './library';
import { findSharedLogin, SharedLogin } from './shared_login';

test('a login goes on carrying others after a later one at the same place has ended', () => {
  const share = (place: string) =>
    new SharedLogin(place, new (ssh2().Client)(), new Promise(() => {}), () => {});
  const [first, later] = [share('here'), share('here')];
  share('elsewhere');
  expect(findSharedLogin('here')).toBe(later);
  later.leave(() => {});
  expect(findSharedLogin('here')).toBe(first);
});
