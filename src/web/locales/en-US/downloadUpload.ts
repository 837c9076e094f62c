export default {
  download: 'Download',
  upload: 'Upload',
  suMessage: 'Download complete',
  errMessage: 'No Task',
  errUploadMessage: 'No Task',
  closeModal: 'Close modal',
  speed: 'Speed',
  target: 'Path',
  close: {
    tit: 'Tit',
    txt: 'Txt',
  },
};
