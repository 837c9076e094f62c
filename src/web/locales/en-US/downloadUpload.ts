export default {
  download: 'Download',
  upload: 'Upload',
  suMessage: 'Download complete',
  errMessage: 'No Task',
  errUploadMessage: 'No Task',
  closeModal: 'Hide',
  speed: 'Speed',
  target: 'Destination',
  close: {
    tit: 'Cancel task',
    txt: 'Task will be aborted',
  },
};
