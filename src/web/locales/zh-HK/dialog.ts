/**
 * General dialog texts; the setting names in `system` follow the traditional Chinese macOS
 * wording.
 */
export default {
  tips: '請確認',
  answerByKey: '按 Ctrl+F6 作答',
  warning: '警告',
  break: '終止',
  system: '系統設定 → 隱私與安全性 → 自動化 → Kelvo終端 → 啟用「System Events」',
};
