export default {
  historyTitle: 'Upload and download history',
  historyDescription: 'View upload and download records saved on this device without connecting to a server.',
  historySources: 'History sources',
  noSources: 'No upload or download history yet',
  chooseSource: 'Choose a history source',
  sourceUnavailable: 'This history source is unavailable. Refresh the source list.',
  unknownNote: 'Nobody knows how this has ended. Try again: it goes on where it stopped.',
  unfinished: '{count} transfer is unfinished | {count} transfers are unfinished',
  unfinishedTitle: 'Transfers (unfinished: {count})',
  retryAll: 'Retry all',
  stoppedTrackingNote:
    'Tracking has ended and the result remains unknown. Clearing the record does not delete transferred or incomplete files.',
  sizePending: 'Calculating',
  doneBut: 'Done, but for {count}',
  leftOut: 'Left out',
  cancelConfirm: 'Cancel “{name}”? The transfer will stop. Transferred or incomplete files may remain.',
  clearConfirm:
    'Clear the history record for “{name}”? Only the record is removed; local and server files are kept.',
  stopTrackingConfirm:
    'End tracking for “{name}”? The result remains unknown. It will not be marked as successful or canceled, and partial files will not be deleted.',
  retryOverwriteConfirm: 'The destination file “{path}” exists. Retrying will overwrite it. Continue?',
  retryMergeConfirm:
    'The destination directory “{path}” exists. Retrying will merge it and overwrite matching files. Continue?',
  retryRiskConfirm:
    'The server has no room for both the old file and the new one. If the connection breaks while "{path}" is overwritten directly, the file on the server will be incomplete. Continue?',
  closeConnectionError: 'The connection could not be closed. Try again.',
  historyLoadError: 'Transfer history could not be loaded. Try again.',
  remoteLocationUnavailable:
    'The server file browser is not connected. Open the file browser for that server first.',
  phase: {
    queued: 'Queued',
    preparing: 'Preparing',
    compressing: 'Compressing',
    transferring: 'Transferring',
    extracting: 'Extracting',
    finished: 'Finished',
  },
  errors: {
    SFTP_TRANSFER_INVALID: 'The transfer request is invalid. Refresh and try again.',
    SFTP_TRANSFER_NOT_FOUND: 'This task record no longer exists. Refresh the list.',
    SFTP_TRANSFER_SOURCE_MISMATCH:
      'The connection does not match the task source. This action cannot run on another server.',
    SFTP_TRANSFER_DISCONNECTED: 'The server is disconnected. Connect to the original server and try again.',
    SFTP_TRANSFER_STALE_ATTEMPT: 'A newer attempt has started. Refresh and try again.',
    SFTP_TRANSFER_UNSUPPORTED:
      'This action is not supported for the current task phase or source directory. Check the task state or choose a smaller subdirectory.',
    SFTP_TRANSFER_BUSY: 'Another action is in progress for this task. Try again shortly.',
    SFTP_TRANSFER_LIMIT:
      'The transfer selection, task, or history limit has been reached. Select fewer files or smaller directories, wait for tasks to finish, or clear eligible records.',
    SFTP_TRANSFER_STATE_INVALID:
      'Transfer history is damaged or uses an unsupported version. The original data has been retained.',
    SFTP_TRANSFER_WRITE_FAILED:
      'The transfer record could not be saved and the result is unconfirmed. Check device storage and permissions.',
    SFTP_TRANSFER_UNKNOWN:
      'The transfer result could not be confirmed. Check the source, destination, and any incomplete files.',
    SFTP_TRANSFER_FAILED: 'The transfer failed. Check the connection and files, then try again.',
    SFTP_TRANSFER_CANCELED: 'The transfer was canceled. Transferred or incomplete files may remain.',
    SFTP_TRANSFER_TIMEOUT:
      'The action timed out and the transfer result may be unconfirmed. Refresh and check the result.',
    SFTP_TRANSFER_PATH_MISSING:
      'The source or destination path no longer exists. Check the paths and start a new transfer.',
    SFTP_TRANSFER_PERMISSION: 'Permission was denied for a file or directory needed by this transfer.',
    SFTP_TRANSFER_NO_SPACE: 'The destination has insufficient space. Free some space and try again.',
    SFTP_TRANSFER_CONFLICT: 'The destination exists. Confirm overwriting or merging before retrying.',
    SFTP_TRANSFER_TARGET_CHANGED:
      'The source or destination changed after confirmation. Check the conflict again.',
    SFTP_TRANSFER_TYPE_MISMATCH:
      'The source and destination types differ and cannot be overwritten. Choose another destination.',
    SFTP_TRANSFER_RETRY_EXPIRED: 'The retry confirmation has expired. Start the retry again.',
    SFTP_TRANSFER_ARCHIVE_UNSAFE:
      'The archive contains unsafe paths and was not extracted. Check its contents.',
    SFTP_TRANSFER_SOURCE_CHANGED:
      'The source file was rewritten while it waited or was being sent. The destination is unchanged. Transfer it again.',
    SFTP_TRANSFER_NO_ROOM_BESIDE:
      'The server has no room for both the old file and the new one. Free some space, or try again and agree to overwrite it directly.',
    SFTP_TRANSFER_INCOMPLETE: 'The file on the server is incomplete.',
    SFTP_TRANSFER_NOT_BEGUN: 'The connection or the program ended before this had begun. Retry it.',
    SFTP_TRANSFER_REFUSED:
      'The server refused a step without a reason. Its disk may be read-only, a quota full, or this login restricted.',
    SFTP_TRANSFER_NAME_REFUSED:
      'The destination does not take this file name. It may be too long or have characters that are not allowed there.',
    SFTP_TRANSFER_READ_ONLY_DISK: 'The destination disk is read-only.',
    SFTP_TRANSFER_DISK_FAILED: 'A disk failed to read or write. Check it and try again.',
    SFTP_TRANSFER_NOT_STORED:
      'The server did not store the whole file, and the destination is unchanged. Check its space and quota.',
    SFTP_TRANSFER_ARCHIVE_FAILED: 'The server could not pack or unpack the directory.',
    SFTP_TRANSFER_NAMES_ALIKE:
      'The target disk ignores case, and another item in the same folder has this name, too. Rename one of them first.',
    SFTP_TRANSFER_LINK_REFUSED: 'The target disk cannot hold links.',
    SFTP_TRANSFER_FILE_TOO_LARGE: 'The target disk cannot hold files above 4 GB.',
    SFTP_TRANSFER_NO_FILE: 'This is a socket, a pipe or a device, and no file that could be sent.',
  },
};
