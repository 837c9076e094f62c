export default {
  tit: 'Delete files',
  txt: '“Delete” deletes the data permanently. It cannot be recovered.',
  handle: 'Delete',
};
