export default {
  tips: 'Please confirm',
  answerByKey: 'Ctrl+F6 to answer',
  warning: 'Warning',
  break: 'Stop',
  system: 'System Settings → Privacy & Security → Automation → kv-term → Enable ‘System Events’',
};
