export default {
  actions: 'File actions',
  create: 'New',
  upload: 'Upload',
  addDir: 'Folder',
  addFile: 'File',
  uploadFile: 'Files',
  uploadDir: 'Folder',
  dropTip: 'Drop to upload to the current directory',
  dropInvalid: 'Could not read the dropped items, please try again',
};
