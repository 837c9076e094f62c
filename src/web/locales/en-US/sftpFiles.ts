export default {
  checking: 'Checking {count} file… | Checking {count} files…',
  directoryReadError: 'Unable to read the directory. Please try again.',
  local: 'Local files',
  remote: 'Server files',
  showLocal: 'Show local files',
  hideLocal: 'Hide local files',
  upload: 'Upload',
  download: 'Download',
  uploadToRemote: 'Upload to the current server directory',
  downloadToLocal: 'Download to the current local directory',
  dropUpload: 'Upload {count} item to {path} | Upload {count} items to {path}',
  dropDownload: 'Download {count} item to {path} | Download {count} items to {path}',
  invalidDrag:
    'Select valid files or folders and drop them into a valid directory on the other side of this workspace.',
  transferUnavailable: 'Connect to the server and open a local directory first',
  transferFailed: 'Could not prepare the transfer. Check the connection and directories, then retry.',
  clipboardUnavailable:
    'The copied files expired or belong to another workspace. Copy valid files again in these panes.',
  crossCutUnsupported:
    'Cut is not supported between local and server files. Use copy and paste; the source files will be kept.',
  refreshFailed: 'Could not refresh local files. Please refresh manually.',
  unsavedLocalFiles: 'Save or close local file edits before transferring',
  resize: 'Drag to resize the file panes, or use the arrow keys',
  resizeValue: 'Local file pane size: {size} pixels',
  switchLocal: 'Switch to local files',
  switchRemote: 'Switch to server files',
  closeError: 'Could not close local file edits. Please retry.',
};
