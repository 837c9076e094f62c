/**
 * Words the question of what closing the window does, and the choice not to be asked again.
 */
export default {
  txt: 'When the window is closed:',
  exit: 'Don’t ask again (you can change this in Settings)',
};
