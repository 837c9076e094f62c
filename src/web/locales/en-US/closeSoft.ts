export default {
  txt: 'Close Button Trigger',
  exit: 'Don’t show again',
};
