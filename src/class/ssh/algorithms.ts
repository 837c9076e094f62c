import type { Algorithms } from 'ssh2';

/**
 * Beside the library's own, at the end of each list, what devices of the last decades still need; a server that
 * has better ones gets those. Asking the server for a group comes after the fixed ones, since it takes another
 * answer and larger numbers; only the smallest fixed group is too weak for that.
 */
export const ALGORITHMS: Algorithms = {
  kex: {
    prepend: [],
    remove: 'diffie-hellman-group-exchange-sha256',
    append: [
      'diffie-hellman-group14-sha1',
      'diffie-hellman-group-exchange-sha256',
      'diffie-hellman-group-exchange-sha1',
      'diffie-hellman-group1-sha1',
    ],
  },
  // A pattern takes what this build of Node has; the types have forgotten patterns.
  cipher: { prepend: [], remove: [], append: /^(aes\d+|3des)-cbc$/ as never },
};
