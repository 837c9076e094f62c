/*
 * Checks on plain names which suffix decides how a file opens, with text as the answer for
 * whatever the set of binary suffixes doesn't hold.
 */
import { expect, test } from 'vitest';
import { fileSuffix, isEditableFile, isImageFile } from './file_types';

test('a name says whether a file opens as text, as a picture or not at all', () => {
  const kinds = Object.fromEntries(
    ['Makefile', '.bashrc', 'config.yaml.bak', 'PHOTO.JPG', 'site.backup.gz', 'old.class', 'a.pdf'].map(
      (name) => [name, isEditableFile(name) ? 'text' : isImageFile(name) ? 'picture' : 'none'],
    ),
  );
  expect(kinds).toEqual({
    Makefile: 'text',
    '.bashrc': 'text',
    'config.yaml.bak': 'text',
    'PHOTO.JPG': 'picture',
    'site.backup.gz': 'none',
    'old.class': 'none',
    'a.pdf': 'none',
  });
  // A dot counts only after the last slash of either kind, so "nginx.d" gives "hosts" no suffix.
  expect(['/etc/nginx.d/hosts', 'C:\\a.b\\Run.PS1', '/.bashrc'].map(fileSuffix)).toEqual([
    '',
    'ps1',
    'bashrc',
  ]);
});
