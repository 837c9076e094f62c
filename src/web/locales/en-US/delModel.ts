/**
 * Words the warning before files are deleted, which can't be undone.
 */
export default {
  tit: 'Delete files',
  txt: 'These are deleted for good and can’t be recovered.',
};
