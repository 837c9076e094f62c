export default {
  actions: 'Actions',
  create: 'Create',
  upload: 'Upload',
  addDir: 'Add dir',
  addFile: 'Add file',
  uploadFile: 'Upload file',
  uploadDir: 'Upload dir',
  dropTip: 'Drop to upload to the current directory',
  dropInvalid: 'Could not read the dropped items, please try again',
};
