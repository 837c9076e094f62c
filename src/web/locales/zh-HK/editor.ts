/**
 * Editor and search texts. After a failed save, `saveFailed` tells the user that the changes are
 * still there. `$0` and `$1` in `counter` must stay as they are: the locale test looks only for
 * `{name}` and would not notice their loss.
 */
export default {
  loadFailed: '檔案內容載入失敗，請重試。',
  saveFailed: '儲存失敗，修改內容已保留。',
  modified: '未儲存修改',
  notUtf8: '此檔案不是有效的 UTF-8 文字，儲存會損壞其內容，因此僅供檢視。',
  search: {
    find: '尋找',
    findAll: '全部',
    replaceWith: '取代為',
    replace: '取代',
    replaceAll: '全部',
    toggleReplace: '顯示取代',
    regExp: '規則運算式',
    matchCase: '區分大小寫',
    wholeWord: '全字匹配',
    inSelection: '僅在選取內容中尋找',
    counter: '$0 / $1',
  },
};
