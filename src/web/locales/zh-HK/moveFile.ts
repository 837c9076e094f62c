/**
 * Title, explanation and input hint for moving the selected items.
 */
export default {
  tit: '移動檔案',
  subtitle: '將所選項目移動到指定路徑',
  pla: '請輸入目標路徑',
};
