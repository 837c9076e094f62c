export default {
  tips: 'Please confirm',
  warning: 'Warning',
  cancel: 'Cancel',
  confirm: 'OK',
  continue: 'Continue',
  break: 'Stop',
  system: 'System Settings → Privacy & Security → Automation → kv-term → Enable ‘System Events’',
};
