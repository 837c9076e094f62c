/*
 * Checks how dates of FTP listings become times of this machine, and how entries are sorted. The
 * tests call the exported functions with literal input and need no server. Where the present
 * moment counts, it is passed in, so no result depends on the day of the run.
 */
import { expect, test } from 'vitest';
import { inOrder, listedTime, offsetBetween } from './listing';

test('a listing without time zone and year is dated by one exact time', () => {
  // Minutes are cut, not rounded: 14:05 less 06:05:59 leaves 479 minutes and a second, so 479. For
  // "Jan 1 02:00" only 2025, the year after that of the exact time, gives an offset within 14
  // hours.
  const cases: [listed: string, exact: string, minutes: number][] = [
    ['Mar 3 14:05', '20250303060500', 480],
    ['Mar 3 14:05', '20250303060559', 479],
    ['Mar 3  06:05', '20250303093500.123', -210],
    ['Jan 1 02:00', '20241231180000', 480],
    ['Dec 31 19:00', '20250101000000', -300],
    ['Mar 3 21:05', '20250303060500', 0],
    ['Mar 3 14:05', 'no such file', 0],
    ['03-03-25  02:05PM', '20250303060500', 480],
  ];
  for (const [listed, exact, minutes] of cases) expect(offsetBetween(listed, exact)).toBe(minutes);
});

test('times are those of this machine, and none lies in the future', () => {
  const now = Date.UTC(2025, 0, 2, 12);
  const local = (...utc: [number, number, number, number, number]) => {
    const date = new Date(Date.UTC(...utc));
    return date.toLocaleString('sv-SE');
  };
  // "Feb 29" passes over 2026 and 2025, which have no such day, and ends in 2024.
  const cases: [listed: string, offset: number, time: string | null][] = [
    ['Jan 2 11:30', 0, local(2025, 0, 2, 11, 30)],
    // The server's clock is a little ahead.
    ['Jan 2 12:10', 0, local(2025, 0, 2, 12, 10)],
    ['Dec 30 23:10', 0, local(2024, 11, 30, 23, 10)],
    ['Jan 2 19:30', 480, local(2025, 0, 2, 11, 30)],
    ['Feb 29 10:00', 0, local(2024, 1, 29, 10, 0)],
    ['Mar 3 2019', 0, local(2019, 2, 3, 0, 0).slice(0, 10)],
    ['12-05-96 05:03PM', 0, local(1996, 11, 5, 17, 3)],
    ['12-05-2019  12:03AM', 480, local(2019, 11, 4, 16, 3)],
    ['12-05-19 17:03', 0, local(2019, 11, 5, 17, 3)],
    ['3月 3 2019', 0, null],
  ];
  for (const [listed, offset, time] of cases) expect(listedTime(listed, offset, now)).toBe(time);
});

test('links come first, then directories, then files, with Chinese names last', () => {
  const entries = [
    { name: 'b.txt', type: 1 },
    { name: 'A', type: 2 },
    { name: '中文.txt', type: 1 },
    { name: 'a.txt', type: 1 },
    { name: 'www', type: 3 },
  ];
  expect(inOrder(entries).map(({ name }) => name)).toEqual(['www', 'A', 'a.txt', 'b.txt', '中文.txt']);
});
