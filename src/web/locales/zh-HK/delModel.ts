export default {
  tit: '刪除檔案',
  txt: '請點擊「確認刪除」四個字，將徹底刪除資料，無法恢復',
  handle: '確認刪除',
};
