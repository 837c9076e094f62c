export default {
  server: 'Server',
  type: 'Key type',
  fingerprint: 'SHA-256 fingerprint',
  unknown: {
    title: 'First connection: check the server’s identity',
    text: 'This device has not connected to {server} before. The server identifies itself with the fingerprint below. Compare it with the one from your administrator or your provider’s console: if they match, no one is posing as the server.',
    hint: 'No login details have been sent to it yet. If you cannot compare, continue only on a network you trust.',
    command: 'To see the fingerprint, run this command on the server:',
    trust: 'Trust and connect',
    refuse: 'Don’t connect',
  },
  changed: {
    title: 'The server’s key has changed. Connection stopped.',
    text: '{server} showed a different key than before. It may have been reinstalled or given a new key, or someone may be posing as it to capture your password. It received no login details.',
    hint: 'Ask the server’s administrator whether the key was replaced. Keep the old key until you are sure.',
    known: 'Previous fingerprint',
    offered: 'Current fingerprint',
    close: 'Close',
    remove: 'The key was replaced…',
  },
  remove: {
    title: 'Remove the old key?',
    text: 'The next connection to {server} will show the new key and ask again. Remove the old key only if you are sure that the server’s key was replaced.',
    confirm: 'Remove old key',
    done: 'The old key was removed. Connect again.',
  },
};
