export default {
  directoryReadError: 'Unable to read the directory. Please try again.',
  local: 'Local',
  remote: 'Remote',
  showLocal: 'Show local',
  hideLocal: 'Hide local',
  upload: 'Upload',
  download: 'Download',
  uploadToRemote: 'Upload to the current server directory',
  downloadToLocal: 'Download to local',
  dropUpload: 'Upload {count} items to {path}',
  dropDownload: 'Download {count} items to {path}',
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
  resize: 'Resize',
  resizeValue: 'Local file pane size: {size} pixels',
  switchLocal: 'Switch local',
  switchRemote: 'Switch remote',
  closeError: 'Could not close local file edits. Please retry.',
};
