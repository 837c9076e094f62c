/**
 * Texts for what happens after the window is closed; `exit` names the settings page where the
 * question can be restored.
 */
export default {
  txt: '關閉視窗後：',
  exit: '不再提醒（可在“設定”中重新開啟）',
};
