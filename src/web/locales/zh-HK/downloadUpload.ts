/**
 * Transfer messages, with “上載” for upload, the Hong Kong term.
 */
export default {
  suMessage: '下載完成',
  errMessage: '沒有需要下載的檔案',
  errUploadMessage: '沒有需要上載的檔案',
  close: {
    txt: '傳輸會停止，未完成的檔案不會保留。',
  },
};
