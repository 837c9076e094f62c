export default {
  loadFailed: '檔案內容載入失敗，請重試。',
  saveFailed: '儲存失敗，修改內容已保留。',
  modified: '未儲存修改',
  notUtf8: '此檔案不是有效的 UTF-8 文字，儲存會損壞其內容，因此僅供檢視。',
};
