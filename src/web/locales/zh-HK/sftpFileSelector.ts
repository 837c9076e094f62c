export default {
  title: '選擇檔案或資料夾',
  parent: '返回上級目錄',
  selected: '已選擇：',
  selectDirectory: '選擇目錄',
  newFolder: '新建資料夾',
  folderName: '請輸入資料夾名稱',
  filename: '檔名',
  owner: '用戶',
};
