/**
 * Closing and unlocking texts. `forgottenText` must keep its warning that newly entered content
 * replaces the unreadable content, since that part can't be recovered afterwards.
 */
export default {
  tit: '關閉視窗',
  message1: '連線成功',
  message2: '測試成功',
  forgotten: '忘記安全密碼？',
  forgottenTitle: '不用安全密碼繼續？',
  forgottenText:
    '儲存的密碼、金鑰和 Agent 記錄將無法讀取，雲端帳號會登出，伺服器列表保留。重新登入並同步後，雲端已有的密碼和金鑰會恢復。讀不出的內容仍留在資料中：以後重新設定同一個密碼即可恢復，重新輸入的內容會取代它們。',
  unlock: '解鎖',
  goOnWithout: '不用安全密碼繼續',
};
