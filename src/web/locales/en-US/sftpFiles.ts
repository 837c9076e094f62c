/**
 * Supplies texts for the view with local and server files side by side. The texts for checking and
 * for the two kinds of drops have a singular and a plural form, split by a bar, and both forms
 * need the same placeholders. Between the computer and a server files can only be copied, so
 * crossCutUnsupported says that the originals stay, and copyBeside explains how to do it. The size
 * in resizeValue is in pixels.
 */
export default {
  checking: 'Checking {count} file… | Checking {count} files…',
  directoryReadError: 'Couldn’t read the folder. Try again.',
  remote: 'Server files',
  showLocal: 'Show local files',
  hideLocal: 'Hide local files',
  uploadToRemote: 'Upload to the current server folder',
  downloadToLocal: 'Download to the current local folder',
  dropUpload: 'Upload {count} item to {path} | Upload {count} items to {path}',
  dropDownload: 'Download {count} item to {path} | Download {count} items to {path}',
  invalidDrag: 'Drop them on a folder of the other side.',
  transferUnavailable: 'Connect to the server and open a local folder first',
  transferFailed: 'The transfer couldn’t be prepared. Check the connection and the folders, and try again.',
  crossCutUnsupported:
    'Files can’t be cut between this computer and a server. Copy them: the originals stay.',
  copyBeside:
    'To take files between this computer and a server, choose “Show local files” beside the server’s files, and copy and paste there.',
  unsavedLocalFiles: 'Save or close the local files that you are editing first.',
  resize: 'Drag to resize the file panes, or use the arrow keys',
  resizeValue: 'Local file pane size: {size} pixels',
  closeError: 'A local file that you are editing couldn’t be closed. Try again.',
};
