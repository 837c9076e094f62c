import { expect, test, vi } from 'vitest';
import { type FileChannel, passOverGreetings } from './login_greeting';

/** A server's first packet in a file session, as long as OpenSSH's. */
const FIRST = Buffer.concat([Buffer.from([0, 0, 0, 0xb8, 2, 0, 0, 0, 3]), Buffer.alloc(175, 'x')]);

class Channel implements FileChannel {
  server = false;
  _version = -1;
  read: (Buffer | null)[] = [];
  errors: string[] = [];
  destroy = vi.fn();

  push(data: Buffer | null) {
    this.read.push(data);
  }

  emit(_: string, error?: Error) {
    return this.errors.push(error?.message ?? '') > 0;
  }
}
passOverGreetings(Channel);

test.each(['', 'Welcome\n', '\0', '\u001b[1m欢迎\n\0\0'])(
  'a session begins after %j, however it comes',
  (text) => {
    const all = Buffer.concat([Buffer.from(text), FIRST, Buffer.from('next')]);
    for (let cut = 0; cut < all.length; cut++) {
      const channel = new Channel();
      for (const part of [all.subarray(0, cut), all.subarray(cut), null]) channel.push(part);
      expect(channel.read.pop()).toBeNull();
      expect(Buffer.concat(channel.read as Buffer[]).equals(all.subarray(Buffer.byteLength(text)))).toBe(
        true,
      );
    }
  },
);

test('a server that asks something in place of the session is given up, and its question told', () => {
  vi.useFakeTimers();
  const channel = new Channel();
  channel.push(Buffer.from('Which menu? '));
  vi.advanceTimersByTime(60_000);
  expect(channel.errors).toEqual([expect.stringContaining('Which menu?')]);
  expect(channel.destroy).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
