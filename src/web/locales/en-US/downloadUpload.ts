/**
 * Words the end of a download, transfers that have nothing to move, and the warning that a task
 * will be aborted.
 */
export default {
  suMessage: 'Download complete',
  errMessage: 'Nothing to download',
  errUploadMessage: 'Nothing to upload',
  close: {
    txt: 'Task will be aborted',
  },
};
