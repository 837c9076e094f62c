/**
 * Supplies texts for the transfer history, its questions and its errors. The keys in errors are
 * the codes themselves, and SFTP_TRANSFER_FAILED serves codes that have no text. A few codes are
 * redirected before this table is read: SFTP_TRANSFER_NO_SPACE, for example, gets its text from
 * transferTaskPanel.noSpace, so an entry for it here would have no effect in findCodeText. The
 * retry questions each name what is at risk, and retryRiskConfirm belongs to the case that
 * SFTP_TRANSFER_NO_ROOM_BESIDE describes: overwriting directly may leave an incomplete file if the
 * connection breaks.
 */
export default {
  historyTitle: 'Upload and download history',
  historyDescription: 'Uploads and downloads of this computer, also without a connection to the server.',
  historySources: 'History sources',
  noSources: 'No upload or download history yet',
  chooseSource: 'Choose a history source',
  unknownNote: 'The outcome is unknown. Try again: it goes on where it stopped.',
  waiting: 'Waiting for the server',
  waitingNote: 'The server doesn’t answer. The transfer goes on by itself as soon as it does.',
  unfinished: '{count} transfer is unfinished | {count} transfers are unfinished',
  unfinishedTitle: 'Transfer tasks ({count} unfinished)',
  retryAll: 'Retry all',
  stoppedTrackingNote:
    'It is no longer followed, and its outcome is unknown. Clearing the record deletes no files.',
  doneBut: 'Done, but for {count}',
  leftOut: 'Left out',
  cancelConfirm: 'Cancel “{name}”? The transfer will stop. Transferred or incomplete files may remain.',
  clearConfirm:
    'Clear the history record for “{name}”? Only the record is removed; local and server files are kept.',
  stopTrackingConfirm: 'Stop following “{name}”? You won’t see how it ends, and partial files stay.',
  retryOverwriteConfirm: '“{path}” exists. Trying again replaces it. Continue?',
  retryMergeConfirm:
    'The folder “{path}” exists. Trying again merges the two, and replaces files of the same name. Continue?',
  retryLeftOutConfirm:
    'Only what was left out is sent again. It replaces what has its name there: {paths}. Continue?',
  retryRiskConfirm:
    'The server has no room for both the old file and the new one. If the connection breaks while “{path}” is overwritten directly, the file on the server will be incomplete. Continue?',
  closeConnectionError: 'The connection couldn’t be closed. Try again.',
  remoteLocationUnavailable: 'Open the files of that server first.',
  reasonOf: '{name}: {reason}',
  nextName: ', ',
  errors: {
    SFTP_TRANSFER_INVALID: 'The transfer request is invalid. Refresh and try again.',
    SFTP_TRANSFER_SOURCE_MISMATCH: 'This transfer belongs to another server or login.',
    SFTP_TRANSFER_DISCONNECTED: 'The server is no longer connected. Connect to it and try again.',
    SFTP_TRANSFER_UNSUPPORTED:
      'This can’t be done with this transfer now, or the folder is too large. Refresh and try again, or choose a smaller folder.',
    SFTP_TRANSFER_LIMIT:
      'Too many files or transfers. Choose fewer, wait for others to end, or clear old records.',
    SFTP_TRANSFER_WRITE_FAILED:
      'The record of this transfer couldn’t be saved, so its outcome is unknown. Check the space on this computer.',
    SFTP_TRANSFER_UNKNOWN: 'The outcome is unknown. Check the files on both sides.',
    SFTP_TRANSFER_FAILED: 'The transfer failed. Check the connection and files, then try again.',
    SFTP_TRANSFER_CANCELED: 'The transfer was canceled. Transferred or incomplete files may remain.',
    SFTP_TRANSFER_PATH_MISSING:
      'The source or destination path no longer exists. Check the paths and start a new transfer.',
    SFTP_TRANSFER_PERMISSION: 'This login lacks permission for one of the files or folders.',
    SFTP_TRANSFER_CONFLICT: 'The destination exists. Try again and agree to replace it.',
    SFTP_TRANSFER_TARGET_CHANGED: 'The files have changed since you were asked. Try again to be asked anew.',
    SFTP_TRANSFER_TYPE_MISMATCH:
      'One of the two is a folder and the other isn’t, so neither can replace the other. Choose another destination.',
    SFTP_TRANSFER_RETRY_EXPIRED: 'That was too long ago. Try again.',
    SFTP_TRANSFER_ARCHIVE_UNSAFE:
      'The archive contains unsafe paths and wasn’t extracted. Check its contents.',
    SFTP_TRANSFER_SOURCE_CHANGED:
      'The source file was rewritten while it waited or was being sent. The destination is unchanged. Transfer it again.',
    SFTP_TRANSFER_NO_ROOM_BESIDE:
      'The server has no room for both the old file and the new one. Free some space, or try again and agree to overwrite it directly.',
    SFTP_TRANSFER_INCOMPLETE: 'The file on the server is incomplete.',
    SFTP_TRANSFER_NOT_BEGUN: 'The connection or the app ended before this had begun. Try again.',
    SFTP_TRANSFER_REFUSED:
      'The server refused a step without a reason. Its disk may be read-only, a quota full, or this login restricted.',
    SFTP_TRANSFER_NAME_REFUSED:
      'The destination doesn’t take this file name. It may be too long or have characters that aren’t allowed there.',
    SFTP_TRANSFER_READ_ONLY_DISK: 'The destination disk is read-only.',
    SFTP_TRANSFER_DISK_FAILED: 'A disk failed to read or write. Check it and try again.',
    SFTP_TRANSFER_NOT_STORED:
      'The server didn’t store a file completely. Check its space and quota, and try again.',
    SFTP_TRANSFER_ARCHIVE_FAILED: 'The server couldn’t pack or unpack the folder.',
    SFTP_TRANSFER_NO_FILE: 'This is a link, a socket, a pipe or a device, and no file that could be sent.',
    SFTP_TRANSFER_LINK_ALONE:
      'A link can’t be transferred by itself. Choose what it leads to, or the folder that it is in.',
  },
};
