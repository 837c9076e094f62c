export default {
  tit: 'Deleting File/Folder',
  txt: 'Txt',
  handle: 'Delete',
};
