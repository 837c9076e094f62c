export default {
  tit: 'Tips',
  message1: 'Connected',
  message2: 'Tested Ok',
  welcome: 'Enter passphrase',
};
