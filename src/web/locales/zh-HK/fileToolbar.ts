/**
 * Labels for file actions and messages for files dropped on the window.
 */
export default {
  actions: '檔案操作',
  create: '新建',
  dropTip: '釋放以上載到目前目錄',
  dropInvalid: '未能識別拖入的檔案，請重試',
  dropTooEarly: '一次只能進行一項傳輸，請在目前的傳輸結束後重新拖入',
};
