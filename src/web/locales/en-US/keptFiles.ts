export default {
  title: 'Files set aside during an interruption are still there',
  file: '{server}: "{name}" has changed since. What it held before is kept at "{path}".',
  thisMachine: 'This computer',
  read: 'Got it',
};
