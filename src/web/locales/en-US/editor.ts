export default {
  loadFailed: 'The file could not be loaded. Try again.',
  saveFailed: 'Save failed. Your changes have been retained.',
  modified: 'Unsaved changes',
};
