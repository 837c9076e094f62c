/**
 * Texts for the file editor and its search box. `notUtf8` explains why a file is view-only: saving
 * it would damage its content. The `$0` and `$1` in `counter` are not `{name}` placeholders, so
 * `t` leaves them in place for the text's user to replace.
 */
export default {
  loadFailed: '文件内容加载失败，请重试。',
  saveFailed: '保存失败，修改内容已保留。',
  modified: '未保存修改',
  notUtf8: '此文件不是有效的 UTF-8 文本，保存会损坏其内容，因此仅供查看。',
  search: {
    find: '查找',
    findAll: '全部',
    replaceWith: '替换为',
    replace: '替换',
    replaceAll: '全部',
    toggleReplace: '显示替换',
    regExp: '正则表达式',
    matchCase: '区分大小写',
    wholeWord: '全词匹配',
    inSelection: '仅在选中内容中查找',
    counter: '$0 / $1',
  },
} as const;
