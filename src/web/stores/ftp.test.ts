/*
 * Tests the store of open FTP connections through its public calls: how opening, activating and
 * removing connections changes the list and the one on screen, and how numbers for tabs and
 * unsaved connections are chosen. Two small helpers open a connection and read its tabs as pairs
 * of key and name, each looking up the store of the Pinia that is active at that moment. A fresh
 * Pinia before each test keeps connections from leaking between tests.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test } from 'vitest';
import type { FtpAccess } from '../../types/saved_ftp';
import { useFtpStore } from './ftp';

const open = (id: string, host = id) =>
  useFtpStore().setFtpDataConnect({ id, name: host, body: { host } as FtpAccess });
const tabsOf = (id: string) =>
  useFtpStore()
    .findConnection(id)
    ?.tabList.map(({ key, name }) => [key, name]);

beforeEach(() => setActivePinia(createPinia()));

test('the newest connection comes last, and one that is open already only gets another tab', () => {
  const store = useFtpStore();
  open('a');
  open('b');
  open('a', 'elsewhere');
  expect(store.ftpDataConnect.map(({ id, body }) => [id, body.host])).toEqual([
    ['a', 'a'],
    ['b', 'b'],
  ]);
  expect(store.ftpKey).toBe('a');
  // Watchers see every activation, even two of the same connection.
  store.activateFtpConnection('a');
  store.activateFtpConnection('');
  // Three openings and one explicit activation make 4; the call with an empty id is not counted.
  expect(store.ftpConnectionActivation).toEqual({ id: 'a', sequence: 4 });
  store.removeFtpConnection('a');
  expect(store.ftpKey).toBe('b');
});

test('a tab gets no number that is in use, or below one', () => {
  open('a');
  open('a');
  open('a');
  expect(tabsOf('a')).toEqual([
    [0, 'FTP'],
    [1, 'FTP1'],
    [2, 'FTP2'],
  ]);
  const tabs = useFtpStore().findConnection('a')?.tabList;
  // The list is the store's own, so the splice closes FTP1 there. Keys 0 and 2 remain, and the
  // next is 2 + 1 = 3 rather than the gap at 1.
  tabs?.splice(1, 1);
  open('a');
  expect(tabsOf('a')?.at(-1)).toEqual([3, 'FTP3']);
  tabs?.splice(0);
  open('a');
  expect(tabsOf('a')).toEqual([[0, 'FTP']]);
});

test('a connection that is not saved never gets the tabs of another', () => {
  const store = useFtpStore();
  for (const expected of ['0', '1', '2']) {
    expect(store.freeId()).toBe(expected);
    open(store.freeId());
  }
  // Two connections remain, so the search begins at 2, finds it taken and ends at 3.
  store.removeFtpConnection('0');
  expect(store.freeId()).toBe('3');
});
