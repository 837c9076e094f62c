export default {
  txt: 'When the window is closed:',
  exit: 'Don’t show again',
};
