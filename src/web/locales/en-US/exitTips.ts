/**
 * Combines texts for closing the window, for connection results and for a forgotten passphrase.
 * The longest one promises that nothing is deleted and that the same passphrase brings the data
 * back, so it has to change if that behavior does.
 */
export default {
  tit: 'Close the window',
  message1: 'Connected',
  message2: 'Test succeeded',
  forgotten: 'Forgot the passphrase?',
  forgottenTitle: 'Continue without the passphrase?',
  forgottenText:
    'Saved passwords, keys and the agent’s records can’t be read then, and you are signed out of the cloud account. The list of servers stays, and what the cloud has comes back when you sign in and sync again. Nothing is deleted: set the same passphrase again later and all of it comes back, except what you have entered anew.',
  unlock: 'Unlock',
  goOnWithout: 'Continue without it',
};
