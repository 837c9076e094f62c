export default {
  tips: 'Tips',
  warning: 'Warning',
  cancel: 'Cancel',
  confirm: 'Apply',
  continue: 'Continue',
  break: 'Abort',
  system: 'System Settings → Privacy & Security → Automation → kv-term → Enable ‘System Events’',
};
