export default {
  actions: '檔案操作',
  create: '新建',
  dropTip: '釋放以上載到目前目錄',
  dropInvalid: '未能識別拖入的檔案，請重試',
};
