/**
 * Title and warning for deleting files for good, with “檔案” for file.
 */
export default {
  tit: '刪除檔案',
  txt: '將徹底刪除以下內容，無法恢復。',
};
