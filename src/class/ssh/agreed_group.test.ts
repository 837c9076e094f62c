/*
 * Runs an exchange between Node's own class and `AgreedGroup` over one prime, then offers public
 * keys that must be refused.
 */
import { getDiffieHellman } from 'node:crypto';
import { expect, test } from 'vitest';
import { AgreedGroup } from './agreed_group';

test('both sides get the same secret, and no number of the other side gives it away', () => {
  const other = getDiffieHellman('modp14');
  other.generateKeys();
  const prime = other.getPrime();
  const group = new AgreedGroup(prime, other.getGenerator());
  const secret = group.computeSecret(other.getPublicKey());
  expect(secret).toEqual(other.computeSecret(group.generateKeys()));

  // The prime is odd, so its last byte can lose one without a borrow. Powers of this number are
  // only 1 or itself.
  const last = Buffer.from(prime);
  last.writeUInt8(prime.readUInt8(prime.length - 1) - 1, prime.length - 1);
  for (const number of [Buffer.from([0]), Buffer.from([1]), last, prime]) {
    expect(() => group.computeSecret(number)).toThrow();
  }
});
