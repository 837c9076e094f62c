/**
 * Supplies general texts for questions to the person, and the way through the macOS settings to
 * the permission for System Events.
 */
export default {
  tips: 'Are you sure?',
  answerByKey: 'Ctrl+F6 to answer',
  warning: 'Warning',
  break: 'Stop',
  system: 'System Settings → Privacy & Security → Automation → KV Terminal → turn on “System Events”',
};
