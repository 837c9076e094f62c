/**
 * Messages for a monitoring connection that can't be made, is lost or delivers unusable figures.
 * None of them has a name in braces, so `TextValues` resolves to an empty tuple and `textOf` is
 * called with just the locale and the code. Putting a placeholder into the first text of an entry
 * makes its value a required argument for each caller.
 */
export const MONITOR_TEXTS = {
  MONITOR_NOT_READY: [
    '监控连接尚未就绪',
    'The connection for monitoring isn’t ready yet',
    '監控連線尚未就緒',
  ],
  MONITOR_NEVER_STARTED: [
    '监控连接未开始采集，已自动关闭',
    'Monitoring was connected but never started, so it was closed',
    '監控連線未開始採集，已自動關閉',
  ],
  MONITOR_ADDRESS_INVALID: [
    '服务器地址或端口无效',
    'The server’s address or port isn’t valid',
    '伺服器地址或連接埠無效',
  ],
  MONITOR_HOST_MISSING: ['termId不能为空', 'The server’s ID is missing', 'termId不能為空'],
  MONITOR_STOPPED: ['监控已停止', 'Monitoring has stopped', '監控已停止'],
  MONITOR_NOT_CONNECTED: ['监控连接失败', 'Monitoring couldn’t connect to the server', '監控連線失敗'],
  MONITOR_DISCONNECTED: ['监控连接已断开', 'The connection for monitoring was lost', '監控連線已斷開'],
  MONITOR_DATA_INVALID: [
    '服务器监控数据格式无效',
    'The server’s figures can’t be read',
    '伺服器監控資料格式無效',
  ],
  MONITOR_NOT_STARTED: [
    '无法启动监控命令',
    'The command for monitoring couldn’t be started',
    '無法啟動監控命令',
  ],
  MONITOR_TIMEOUT: ['监控采集超时', 'The server’s figures didn’t arrive in time', '監控採集逾時'],
  MONITOR_TOO_MUCH_DATA: [
    '监控数据超过大小限制',
    'The server sent more figures than allowed',
    '監控資料超過大小限制',
  ],
} as const;
