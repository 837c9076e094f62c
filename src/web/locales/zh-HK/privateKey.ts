export default {
  loadPrivateKey: '加载本地私钥',
  handleUpload: '点击/拖拽文件上传私钥',
};
