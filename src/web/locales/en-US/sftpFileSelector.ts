/**
 * Labels the dialog in which a file or folder is chosen, or a folder name entered.
 */
export default {
  title: 'Choose a file or folder',
  parent: 'Go to parent folder',
  selected: 'Selected:',
  selectDirectory: 'Choose folder',
  folderName: 'Enter a folder name',
};
