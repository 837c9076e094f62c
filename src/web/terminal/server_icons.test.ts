/*
 * Counts distinct pictures. The default is among them, so even one entry without its own file
 * lowers the count.
 */
import { expect, test } from 'vitest';
import { cloudIcons, distributionIcons, serverIcon } from './server_icons';

test('every entry of the catalogue has a picture of its own', () => {
  const pictures = [...distributionIcons, ...cloudIcons, { icon: serverIcon('server') }].map(
    ({ icon }) => icon,
  );
  expect(new Set(pictures).size).toBe(52 + 41 + 3 + 1);
});
