/**
 * Supplies the editor's messages and the labels of its search. findAll and replaceAll both read
 * “All”, so they make sense only beside their field. The counter takes $0 and $1, not names in
 * braces as other texts do.
 */
export default {
  loadFailed: 'The file could not be loaded. Try again.',
  saveFailed: 'Save failed. Your changes have been retained.',
  modified: 'Unsaved changes',
  notUtf8: 'This file is not valid UTF-8. Saving it would damage it, so it can only be viewed.',
  search: {
    find: 'Find',
    findAll: 'All',
    replaceWith: 'Replace with',
    replace: 'Replace',
    replaceAll: 'All',
    toggleReplace: 'Show replace',
    regExp: 'Regular expression',
    matchCase: 'Match case',
    wholeWord: 'Whole word',
    inSelection: 'Find in selection',
    counter: '$0 of $1',
  },
};
