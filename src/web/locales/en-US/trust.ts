/**
 * Texts for deciding whether to trust a server before any login details go out. They cover a first
 * contact (`unknown`), a key or certificate that differs from the earlier one (`changed`),
 * dropping the old one (`remove`), a certificate without a known authority, and sending a password
 * without encryption. `{server}` and `{what}` are filled in by `t`, and a translation may move or
 * repeat them but must keep the same set of names in each text. `key` and `certificate.type` are
 * in lower case because such a word has to fit into the middle of sentences like "The old {what}
 * was removed". The wording follows a sequence: a changed key stops the connection, and after its
 * removal the next connection shows the new one and asks again.
 */
export default {
  server: 'Server',
  key: 'key',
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
    title: 'The server’s {what} has changed. Connection stopped.',
    text: '{server} showed a different {what} than before. It may have been reinstalled or given a new {what}, or someone may be posing as it to capture your password. It received no login details.',
    hint: 'Ask the server’s administrator whether the {what} was replaced. Keep the old {what} until you are sure.',
    known: 'Previous fingerprint',
    offered: 'Current fingerprint',
    remove: 'The {what} was replaced…',
  },
  remove: {
    title: 'Remove the old {what}?',
    text: 'The next connection to {server} will show the new {what} and ask again. Remove the old {what} only if you are sure that the server’s {what} was replaced.',
    confirm: 'Remove old {what}',
    done: 'The old {what} was removed. Connect again.',
  },
  certificate: {
    holder: 'Certificate for',
    issuer: 'Issued by',
    until: 'Valid until',
    title: 'Check the server’s certificate',
    unknown:
      'No authority vouches for the certificate of {server}: it may be the server’s own, or somebody posing as the server. Compare the fingerprint with the one from your administrator or provider.',
    type: 'certificate',
  },
  unencrypted: {
    title: 'Send the password unencrypted?',
    text: 'The connection to {server} isn’t encrypted: anybody on the way, such as others in the same Wi-Fi, can read the password and all files.',
    hint: 'If the server can do TLS, choose it under “Encryption” in the connection’s settings instead. You are asked once for each server.',
    trust: 'Send unencrypted',
  },
};
