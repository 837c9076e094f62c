// Shells start in the home folder of the system's account, whatever HOME says. Under test that is not the
// person's own one, with their history and start files.
const os = require('node:os');

const { userInfo } = os;
os.userInfo = (options) => ({ ...userInfo(options), homedir: process.env.HOME });
