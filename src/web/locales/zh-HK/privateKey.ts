/**
 * Labels for loading a private key from this device, by click or by dragging a file.
 */
export default {
  loadPrivateKey: '載入本地私鑰',
  handleUpload: '點擊/拖曳檔案上載私鑰',
};
