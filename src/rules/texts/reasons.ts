/** Reasons for failures that can happen on any machine, with advice on what to do. */
export const REASONS_TEXTS = {
  NO_SUCH_FILE: ['文件或目录不存在', 'No such file or folder', '檔案或目錄不存在'],
  NO_PERMISSION: ['没有权限', 'You don’t have permission for this', '沒有權限'],
  NOT_A_FOLDER: ['路径中有一项不是目录', 'A part of the path isn’t a folder', '路徑中有一項不是目錄'],
  IS_A_FOLDER: ['这是一个目录', 'This is a folder', '這是一個目錄'],
  IS_A_FILE: ['这是一个文件，不是目录', 'This is a file, not a folder', '這是一個檔案，不是目錄'],
  FOLDER_NOT_EMPTY: ['目录不为空', 'The folder isn’t empty', '目錄不為空'],
  DISK_FULL: [
    '磁盘空间不足，请腾出空间后重试',
    'The disk is full. Make room and try again',
    '磁碟空間不足，請騰出空間後重試',
  ],
  READ_ONLY_DISK: ['磁盘是只读的', 'The disk is read-only', '磁碟是唯讀的'],
  NAME_TOO_LONG: ['名称过长', 'The name is too long', '名稱過長'],
  FILE_IN_USE: ['文件正被其他程序使用', 'Another program is using the file', '檔案正被其他程式使用'],
  HOST_UNKNOWN: [
    '找不到主机，请检查地址和网络',
    'The host can’t be found. Check the address and your network',
    '找不到主機，請檢查地址和網絡',
  ],
  HOST_REFUSES: [
    '主机拒绝连接，请检查端口，以及服务是否已启动',
    'The host refuses the connection. Check the port, and whether the service is running',
    '主機拒絕連線，請檢查連接埠，以及服務是否已啟動',
  ],
  HOST_SILENT: [
    '主机没有响应，请检查地址、网络和防火墙',
    'The host doesn’t answer. Check the address, your network and firewalls',
    '主機沒有回應，請檢查地址、網絡和防火牆',
  ],
  HOST_UNREACHABLE: [
    '无法到达主机，请检查网络',
    'The host can’t be reached. Check your network',
    '無法到達主機，請檢查網絡',
  ],
  CONNECTION_BROKEN: ['连接已中断，请重试', 'The connection was lost. Try again', '連線已中斷，請重試'],
  LOGIN_REFUSED: [
    '登录被拒绝，请检查用户名、密码或密钥',
    'The login was refused. Check the user name and the password or key',
    '登入被拒絕，請檢查用戶名、密碼或金鑰',
  ],
  SERVER_FAILED: [
    '服务器未能完成操作，可能是空间不足或不支持',
    'The server couldn’t do it. It may be out of space, or may not support this',
    '伺服器未能完成操作，可能是空間不足或不支援',
  ],
  SERVER_SILENT: [
    '服务器没有响应，请稍后重试',
    'The server doesn’t answer. Try again later',
    '伺服器沒有回應，請稍後重試',
  ],
  SERVER_REFUSES_NAME: [
    '服务器不接受此名称，可能过长或含有不允许的字符',
    'The server doesn’t take this name. It may be too long, or have characters that aren’t allowed',
    '伺服器不接受此名稱，可能過長或含有不允許的字元',
  ],
  SERVER_LACKS_THIS: ['服务器不支持此操作', 'The server doesn’t support this', '伺服器不支援此操作'],
  REASON_AT: ['{path}：{reason}', '{path}: {reason}', '{path}：{reason}'],
  /** Separators between several reasons or paths, and between names. */
  NEXT_REASON: ['；', '; ', '；'],
  NEXT_NAME: ['、', ', ', '、'],
  REASON_ABOUT: ['{reason}（{subject}）', '{reason} ({subject})', '{reason}（{subject}）'],
} as const;
