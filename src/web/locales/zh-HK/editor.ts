export default {
  loadFailed: '檔案內容載入失敗，請重試。',
  saveFailed: '儲存失敗，修改內容已保留。',
  modified: '未儲存修改',
};
