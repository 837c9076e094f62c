/**
 * Words the dialog that moves the selected items to a path that is entered.
 */
export default {
  tit: 'Move files',
  subtitle: 'Move the selected items to a path',
  pla: 'Enter the destination path',
};
