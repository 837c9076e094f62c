export default {
  actions: '檔案操作',
  create: '新建',
  upload: '上載',
  addDir: '資料夾',
  addFile: '檔案',
  uploadFile: '檔案',
  uploadDir: '資料夾',
  dropTip: '釋放以上載到目前目錄',
  dropInvalid: '未能識別拖入的檔案，請重試',
};
