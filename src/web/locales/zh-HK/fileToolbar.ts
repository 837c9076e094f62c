export default {
  actions: '文件操作',
  create: '新建',
  upload: '上传',
  addDir: '文件夹',
  addFile: '文件',
  uploadFile: '文件',
  uploadDir: '文件夹',
  dropTip: '释放以上传到当前目录',
  dropInvalid: '未能识别拖入的文件，请重试',
};
