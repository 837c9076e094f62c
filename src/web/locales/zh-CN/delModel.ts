/**
 * Title and warning for deleting files; the text says that the deletion is final.
 */
export default {
  tit: '删除文件',
  txt: '将彻底删除以下内容，无法恢复。',
} as const;
