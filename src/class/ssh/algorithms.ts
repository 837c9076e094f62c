import type { Algorithms } from 'ssh2';

/**
 * The end of each list adds to the library's own algorithms what devices of the last decades still need; a
 * server that has better ones gets those. Asking the server for a group comes after the fixed groups, since
 * it takes another answer and larger numbers; only the smallest fixed group is too weak for that.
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
  // The pattern adds all such ciphers that this build of Node has. The library takes patterns, though its
  // types don't say so.
  cipher: { prepend: [], remove: [], append: /^(aes\d+|3des)-cbc$/ as never },
};
