/**
 * Transfer messages; `close.txt` warns that stopping discards unfinished files.
 */
export default {
  suMessage: '下载完成',
  errMessage: '没有需要下载的文件',
  errUploadMessage: '没有需要上传的文件',
  close: {
    txt: '传输会停止，未完成的文件不会保留。',
  },
} as const;
