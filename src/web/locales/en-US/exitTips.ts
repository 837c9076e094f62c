export default {
  tit: 'Close the window',
  message1: 'Connected',
  message2: 'Test succeeded',
  welcome: 'Enter passphrase',
};
