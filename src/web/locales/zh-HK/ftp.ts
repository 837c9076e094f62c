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
    description: '目前 FTP 伺服器已連線，開啟檔案管理器開始操作。',
    action: '檔案管理',
    actionDescription: '瀏覽、上載、下載和整理遠端檔案',
  },
  side: {
    addFtp: '伺服器',
    ipValuePlo: '請輸入主機名稱或IP',
    importTit: '匯入結果',
    handel: {
      connect: '連線',
    },
  },
  ftpModel: {
    tit: '新增伺服器',
    editTit: '編輯伺服器',
    connectionSubtitle: '配置 FTP 連線資訊',
    delTit: '刪除伺服器',
    delTxt: '正在刪除伺服器資訊，是否繼續?',
    config: '進階選項',
    label: {
      host: '主機名',
      user: '用戶名稱',
      pass: '密碼',
      secure: '加密',
      anonymous: '用戶類型',
      anonymousList: {
        convention: '常規',
        anonymity: '匿名',
      },
    },
    rules: {
      host: '主機名不能為空',
      user: '用戶名稱不能為空',
      pass: '密碼不能為空',
      remark: '備註',
    },
    pla: {
      name: '請輸入FTP名稱',
      host: '請輸入主機名',
      user: '請輸入用戶名稱',
      pass: '請輸入密碼',
      secure: '請選擇加密',
    },
    configModel: {
      timeout: '回應逾時',
      unit: '秒',
      open: '開啟',
      close: '關閉',
      keepAliveInterval: '間隔秒數',
      ipProtocol: 'IP協議版本',
      Keepalives: '連線保持',
      ipProtocolList: {
        auto: '自動',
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
  group: {
    tit: '新增分組',
    delTit: '刪除FTP',
    delTxt: '正在刪除FTP分組，是否繼續?',
    defaultName: '不分組',
    from: {
      name: '名稱',
    },
  },
  content: {
    pasteElsewhere: '這些檔案是在另一台伺服器或另一個帳號上剪下的。仍要移動目前伺服器上路徑相同的檔案嗎？',
    connectErr: 'FTP連線失敗',
    table: {
      noData: '暫無資料',
    },
  },
};
