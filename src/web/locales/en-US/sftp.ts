/**
 * Supplies texts for a server's files: pasting, properties and permissions. The clipboard messages
 * differ in what the person has to do again: after sourceChanged the files must be copied anew,
 * after targetChanged the choice about existing files must be made anew, and after changed it is
 * enough to paste again. In mode, the key common stands for everyone besides owner and group,
 * hence “Others”.
 */
export default {
  directoryChanged: 'The current folder has changed. Try again.',
  sessionChanged: 'The server was connected anew. Try again.',
  clipboard: {
    empty: 'The clipboard has no files to paste',
    unavailable: 'These files can no longer be pasted. Copy them again.',
    changed: 'The clipboard has changed. Paste again.',
    sourceChanged: 'The server that the files come from was connected anew. Copy them again.',
    targetChanged: 'The destination has changed. Choose again what becomes of existing files.',
    busy: 'These files are being moved already. Try again shortly.',
    crossServerUnsupported: 'Files can’t be pasted from one server to another yet',
    failed: 'The files couldn’t be pasted',
  },
  table: {
    group: 'User/Group',
  },
  attr: {
    subtitle: 'View the details of a file or folder',
    loadFailed: 'Couldn’t load file properties',
    access: 'Access',
    time: 'Time',
    group: 'Group',
  },
  mode: {
    tit: 'Set permissions',
    subtitle: 'Set who can access the file or folder',
    read: 'Read',
    write: 'Write',
    execute: 'Execute',
    common: 'Others',
    recursive: 'Apply to everything in the folder',
    resultTit: 'Permissions changed',
  },
};
