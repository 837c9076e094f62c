/**
 * Warns that an export has secrets in plain text. The phrases for hosts, ftp and panels have no
 * full stop, so that they fit into the warning's sentence at {holds}.
 */
export default {
  title: 'Export readable data',
  warning:
    'The file will hold {holds}. Whoever gets it can read all of that: keep it safe, and delete it when you no longer need it.',
  hosts:
    'servers, shared logins, proxies and quick commands, with all passwords and private keys in plain text',
  ftp: 'FTP connections and proxies, with all passwords in plain text',
  panels: 'panels and proxies, with all keys and passwords in plain text',
};
