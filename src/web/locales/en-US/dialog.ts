export default {
  tips: 'Please confirm',
  warning: 'Warning',
  break: 'Stop',
  system: 'System Settings → Privacy & Security → Automation → kv-term → Enable ‘System Events’',
};
