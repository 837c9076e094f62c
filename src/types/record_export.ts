/** What an export answers once the person has closed the file dialog. Nothing has failed. */
export const EXPORT_CANCELED = '用户取消导出';
