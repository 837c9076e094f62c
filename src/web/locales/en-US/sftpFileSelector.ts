export default {
  title: 'Choose a file or folder',
  parent: 'Go to parent folder',
  selected: 'Selected:',
  selectDirectory: 'Choose directory',
  newFolder: 'New folder',
  folderName: 'Enter a folder name',
  filename: 'Name',
  owner: 'User',
};
