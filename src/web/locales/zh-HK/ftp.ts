/**
 * FTP texts for Hong Kong, with “上載” for upload and “檔案” for file. The keys `val1` to `val3` say
 * nothing about their meaning, so their order matters when translating: plain text, explicit
 * encryption, implicit encryption. `timeout` and `keepAliveInterval` are both about seconds, the
 * first with a separate `unit` and the second with the unit in its own label. `pasteElsewhere`
 * must say that the files on the present server would be moved.
 */
export default {
  empty: {
    title: '開始管理遠端檔案',
    description: '新增 FTP 伺服器，集中完成檔案瀏覽、上載下載與目錄管理。',
    choose: '從伺服器清單中開啟一台，即可瀏覽、上載和下載檔案。',
    feature1: '統一管理多個 FTP 站點',
    feature2: '支援匯入已有連線配置',
    feature3: '常用伺服器快速再次連線',
  },
  workspaceEmpty: {
    title: '開始檔案管理',
    description: '開啟檔案管理器開始操作。',
    action: '檔案管理',
    actionDescription: '瀏覽、上載、下載和整理遠端檔案',
  },
  side: {
    importTit: '匯入結果',
  },
  ftpModel: {
    connectionSubtitle: '配置 FTP 連線資訊',
    config: '進階選項',
    label: {
      secure: '加密',
      anonymous: '用戶類型',
      anonymousList: {
        convention: '常規',
        anonymity: '匿名',
      },
    },
    pla: {
      name: '請輸入FTP名稱',
      secure: '請選擇加密',
    },
    configModel: {
      timeout: '回應逾時',
      unit: '秒',
      open: '開啟',
      close: '關閉',
      keepAliveInterval: '間隔秒數',
      ipProtocol: 'IP協議版本',
      Keepalives: '保持連線',
      ipProtocolList: {
        IPv4: 'IPv4',
        IPv6: 'IPv6',
      },
    },
    secureList: {
      val1: '明文',
      val2: '顯式加密',
      val3: '隱式加密',
    },
  },
  content: {
    pasteElsewhere: '這些檔案是在另一台伺服器或另一個帳號上剪下的。仍要移動目前伺服器上路徑相同的檔案嗎？',
    connectErr: 'FTP連線失敗',
  },
};
