/**
 * Texts for picking a remote file or folder; `parent` goes up one level.
 */
export default {
  title: '選擇檔案或資料夾',
  parent: '返回上級目錄',
  selected: '已選擇：',
  selectDirectory: '選擇目錄',
  folderName: '請輸入資料夾名稱',
};
