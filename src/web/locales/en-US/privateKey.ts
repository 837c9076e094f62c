export default {
  loadPrivateKey: 'Import Private Key',
  handleUpload: 'Click or drag private key here to import',
};
