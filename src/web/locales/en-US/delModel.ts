export default {
  tit: 'Deleting File/Folder',
  txt: '“Delete” deletes the data permanently. It cannot be recovered.',
  handle: 'Delete',
};
