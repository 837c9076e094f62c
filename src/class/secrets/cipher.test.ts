/*
 * Checks the shared cipher's round trip and stored form, and that malformed or foreign values give
 * null instead of an error.
 */
import { expect, test } from 'vitest';
import { decryptSecret, isEncrypted, sharedCipher } from './cipher';

const VECTOR = '0123456789abcdefABCDEF0123456789';

test('what was encrypted comes back, and never looks the same twice', () => {
  // Padding gives even the empty text a full block, so at least 32 hex digits follow the colon.
  for (const text of ['', 'secret', '密码 \u{1F511}\r\n', 'x'.repeat(5000)]) {
    const stored = sharedCipher.encrypt(text);
    expect(stored).toMatch(/^[0-9a-f]{32}:([0-9a-f]{32})+$/);
    expect(sharedCipher.encrypt(text)).not.toBe(stored);
    expect(sharedCipher.decrypt(stored)).toBe(text);
  }
});

// Lengths count as much as digits: 33 digits decode to 16 bytes, which stand for only 32, so the
// value is rejected.
test.each([
  ['plain', false],
  ['', false],
  [null, false],
  [`${VECTOR}:`, false],
  [`${VECTOR}:abcd`, false],
  [`${VECTOR}:${'g'.repeat(32)}`, false],
  [`${VECTOR}:${'a'.repeat(33)}`, false],
  [`${'z'.repeat(32)}:${VECTOR}`, false],
  [`${VECTOR.slice(2)}:${VECTOR}`, false],
  [`${VECTOR}:${VECTOR}:${VECTOR.slice(2)}`, false],
  [`${VECTOR}:${VECTOR}:${VECTOR}:`, false],
  // These have the right form, but weren't made with this key.
  [`${VECTOR}:${VECTOR}`, true],
  [`${VECTOR}:${VECTOR}:${VECTOR}`, true],
])('%j has no text behind it', (stored, looksEncrypted) => {
  expect(isEncrypted(stored)).toBe(looksEncrypted);
  expect(decryptSecret(stored)).toBeNull();
});
