/**
 * Labels the file actions, and tells why dropped files weren't taken: they can't be read, or a
 * transfer is still running.
 */
export default {
  actions: 'File actions',
  create: 'New',
  dropTip: 'Drop to upload to the current folder',
  dropInvalid: 'What you dropped can’t be read. Try again.',
  dropTooEarly: 'Only one transfer runs at a time. Drop this again when it has ended.',
};
