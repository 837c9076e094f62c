/**
 * Notices after an interruption; `{path}` is where the kept or partial file lies, `{name}` the
 * file that changed again.
 */
export default {
  title: '中斷時留下的檔案',
  file: '{server}：「{name}」之後又有改動，先前的內容保留在「{path}」。',
  incomplete: '{server}：「{path}」可能不完整，請核對後重新上載。',
};
