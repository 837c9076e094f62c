/**
 * Labels the import of a private key, by a click or by dropping a file.
 */
export default {
  loadPrivateKey: 'Import private key',
  handleUpload: 'Click, or drop a key file here',
};
