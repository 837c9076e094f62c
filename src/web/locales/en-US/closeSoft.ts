export default {
  txt: 'When the window is closed:',
  unfinished: 'Unfinished transfers: {count}. Quitting interrupts them.',
  exit: 'Don’t show again',
};
