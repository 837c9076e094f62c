export default {
  connectNow: 'Connect',
  testConnect: 'Test',
  cancel: 'Cancel',
  save: 'Save',
  login: 'OK',
};
