/**
 * Texts for picking a remote file or folder, and for naming a folder.
 */
export default {
  title: '选择文件或文件夹',
  parent: '返回上级目录',
  selected: '已选择：',
  selectDirectory: '选择目录',
  folderName: '请输入文件夹名称',
} as const;
