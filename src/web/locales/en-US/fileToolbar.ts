export default {
  actions: 'File actions',
  create: 'New',
  dropTip: 'Drop to upload to the current folder',
  dropInvalid: 'What you dropped can’t be read. Try again.',
};
