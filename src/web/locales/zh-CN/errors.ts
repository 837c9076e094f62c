/**
 * Messages keyed by error code, so a code such as `LOCAL_OPERATION_TIMEOUT` is found at
 * `errors.LOCAL_OPERATION_TIMEOUT`. Renaming a key breaks that link. The device state message
 * tells the user to move a file by name, so it must keep naming the real file.
 */
export default {
  LOCAL_CALLER_FORBIDDEN: '只有主窗口可以这样做。',
  LOCAL_REQUEST_INVALID: '请求无效，请检查输入。',
  LOCAL_DEVICE_STATE_INVALID:
    '数据文件夹中的 device-state.json 已损坏，已原样保留。请将它移到别处，再重新启动程序。',
  LOCAL_STATE_WRITE_FAILED: '无法保存，请检查本机的空间和权限。',
  LOCAL_OPERATION_CANCELED: '已取消。',
  LOCAL_INTERNAL_ERROR: '操作未完成，请重试。',
  LOCAL_OPERATION_TIMEOUT: '操作超时，请确认磁盘或网络共享可以访问。',
  LOCAL_AGENT_CALLER_INVALID: '窗口已失效，请重新打开主窗口。',
} as const;
