export default {
  tit: 'Move files',
  subtitle: 'Move the selected items to a path',
  path: 'Destination path',
  pla: 'Enter the destination path',
};
