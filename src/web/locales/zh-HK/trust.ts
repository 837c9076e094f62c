/**
 * Trust texts for Hong Kong. Their advice has an order that a rewording must keep: compare the
 * fingerprint first, and remove the old key only after the administrator confirms the replacement.
 * Removing it is not yet trust in the new one, since `remove.text` says that the next connection
 * asks again. `certificate.unknown` leaves both explanations open, a certificate the server issued
 * itself or someone posing as the server, so it must not sound like an all-clear.
 */
export default {
  server: '伺服器',
  key: '金鑰',
  type: '金鑰類型',
  fingerprint: 'SHA-256 指紋',
  unknown: {
    title: '首次連線，請確認伺服器身份',
    text: '本機第一次連線至 {server}。伺服器用下面的指紋證明自己的身份，請與管理員或雲端服務商控制台提供的指紋核對；兩者一致，就沒有人冒充它。',
    hint: '尚未向它傳送任何登入資料。無法核對時，只在信任目前網絡的情況下繼續。',
    command: '在伺服器上執行此命令可查看指紋：',
    trust: '信任並連線',
    refuse: '不連線',
  },
  changed: {
    title: '伺服器{what}已改變，連線已停止',
    text: '{server} 出示的{what}與以前不同。它可能重裝過系統或更換過{what}，也可能有人正在冒充它，想截取密碼。它沒有收到任何登入資料。',
    hint: '請先向伺服器管理員確認{what}是否更換過，確認之前不要移除舊{what}。',
    known: '以前的指紋',
    offered: '現在的指紋',
    remove: '{what}確實換過…',
  },
  remove: {
    title: '移除舊{what}？',
    text: '移除後，下次連線至 {server} 時會顯示新{what}並重新詢問。只有確認伺服器換過{what}時才移除。',
    confirm: '移除舊{what}',
    done: '舊{what}已移除，請重新連線。',
  },
  certificate: {
    holder: '證書頒發給',
    issuer: '頒發者',
    until: '有效期至',
    title: '請確認伺服器的證書',
    unknown:
      '沒有權威機構為 {server} 的證書擔保：可能是伺服器自己簽發的，也可能有人在冒充它。請與管理員或服務商給出的指紋核對。',
    type: '證書',
  },
  unencrypted: {
    title: '以明文傳送密碼？',
    text: '與 {server} 的連線沒有加密：途中的任何人（例如同一 Wi-Fi 中的其他人）都能讀到密碼和所有檔案。',
    hint: '如果伺服器支援 TLS，請改為在連線設定中選擇加密方式。每台伺服器只詢問一次。',
    trust: '以明文傳送',
  },
};
