import { expect, test } from 'vitest';
import { AssetImageMap, assetImageUrl, fileIconByExtension } from './asset_images';

test('a picture is found by its exact file name only', () => {
  expect(AssetImageMap.vector.length + AssetImageMap.raster.length).toBeGreaterThanOrEqual(93);
  expect(assetImageUrl('icon-copy.png')).toMatch(/icon-copy\.png/);
  expect(assetImageUrl('copy.png')).not.toBe(assetImageUrl('icon-copy.png'));
  expect(assetImageUrl('icon-close.svg')).not.toBe(assetImageUrl('icon-close.png'));
  expect(assetImageUrl('images/dir.svg')).toBe(assetImageUrl('dir.svg'));
  for (const unknown of ['', 'icon-copy', 'ICON-COPY.PNG']) expect(assetImageUrl(unknown)).toBe('');
});

test.each([
  ['photo.JPG', 'image.svg'],
  ['.png', 'image.svg'],
  ['backup.tar.gz', 'package.svg'],
  ['Makefile', 'file.svg'],
  ['ends-with-dot.', 'file.svg'],
  ['archive.7z', 'file.svg'],
  ['a.constructor', 'file.svg'],
])('%s is shown as %s', (name, picture) => {
  expect(fileIconByExtension(name)).toBe(assetImageUrl(picture));
});
