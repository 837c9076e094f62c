/**
 * Panel texts for Hong Kong. The steps in `form.tooltip.secretKey` lead through the panel's own
 * menus to its key, so they should match the names that the panel shows. `xtermModel.needsRoot`
 * gives the condition for installing: the root user, or sudo that asks for no password.
 * `xtermAddHint` explains that a group and a proxy can be chosen only once the server is also
 * added to the terminal list. `console.unsaved` must name the page through `{name}`, as several
 * panel pages could be meant, and `saved` and `notSaved` put `{file}` first so that the two
 * results read alike.
 */
export default {
  search: '搜尋面板名稱或伺服器地址',
  empty: {
    title: '新增第一台面板伺服器',
    description: '集中檢視伺服器運行狀態、資源佔用和網絡流量，並快速進入管理面板。',
    feature1: '集中管理多台面板伺服器',
    feature2: '即時檢視系統資源狀態',
    feature3: '快速開啟面板進行管理',
  },
  body: {
    system: '系統',
    load: '負載',
    open: '開啟面板',
  },
  rebind: {
    action: '重新綁定 IP',
    success: '已重新綁定，正在恢復連線',
    failed: 'IP 重新綁定失敗，請稍後重試',
    trust: '信任新證書',
  },
  console: {
    place: '面板網頁',
    closeError: '面板網頁關閉失敗，請重試',
    unsaved: '「{name}」的頁面中有未儲存的內容，關閉後將會遺失。確定關閉嗎？',
    saved: '{file}：已儲存',
    notSaved: '{file}：沒有儲存',
  },
  group: {
    placeholder: '全部分組',
    del: {
      text: '其中的面板也會從列表中刪除。',
    },
  },
  popup: {
    addTit: '新增面板',
    editTit: '編輯面板',
    configurationSubtitle: '配置面板連線與安裝資訊',
    verify: {
      tit: '在 {host} 上安裝面板？',
      txt: '安裝會自動進行，所需時間取決於伺服器的網速。',
    },
    setup: {
      own: '面板已安裝',
      ownerNode: '面板未安裝',
    },
    install: {
      connection: '伺服器連線與認證',
      panel: '面板設定',
      xterm: '終端伺服器',
      title: '安裝面板',
    },
    form: {
      label: {
        secretKey: '面板金鑰',
        xtermAdd: '同時新增到終端列表',
        xtermAddHint: '開啟後可為該伺服器選擇分組和代理',
      },
      rules: {
        secretKey: '面板金鑰不能為空',
      },
      plo: {
        title: '請輸入面板名稱',
        secretKey: '請輸入面板金鑰',
        url: '請輸入網址',
      },
      tooltip: {
        secretKey: '登入面板 > 設定 > 面板設定 > 客户端訪問',
      },
    },
    result: {
      txt: '面板已安裝，請記下登入資訊',
    },
    xtermModel: {
      failed: '面板沒有安裝成功，下方的輸出說明了原因。',
      needsRoot: '安裝需要使用 root 用戶，或無需輸入密碼的 sudo。',
      install: {
        txt: '關閉會中斷正在進行的安裝。',
        end: '中斷安裝',
      },
    },
  },
  del: {
    tit: '刪除面板',
    text: '只從此列表中刪除，伺服器上的面板不受影響。',
  },
};
