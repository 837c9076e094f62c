/**
 * Error messages under the same codes as in zh-CN. Only the texts are translated, never the keys,
 * and `device-state.json` stays as it is because the user has to find that file. A code without a
 * text would show as its path.
 */
export default {
  LOCAL_CALLER_FORBIDDEN: '只有主視窗可以這樣做。',
  LOCAL_REQUEST_INVALID: '請求無效，請檢查輸入。',
  LOCAL_DEVICE_STATE_INVALID:
    '資料資料夾中的 device-state.json 已損壞，已原樣保留。請將它移到別處，再重新啟動程式。',
  LOCAL_STATE_WRITE_FAILED: '無法儲存，請檢查本機的空間和權限。',
  LOCAL_OPERATION_CANCELED: '已取消。',
  LOCAL_INTERNAL_ERROR: '操作未完成，請重試。',
  LOCAL_OPERATION_TIMEOUT: '操作逾時，請確認磁碟或網絡共享可以訪問。',
  LOCAL_AGENT_CALLER_INVALID: '視窗已失效，請重新開啟主視窗。',
};
