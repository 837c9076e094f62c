export default {
  tit: 'Deleting File/Folder',
  txt: 'Click every letter of “Delete” to delete the data permanently. It cannot be recovered.',
  handle: 'Delete',
};
