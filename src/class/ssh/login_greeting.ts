import { say } from '../../common/say';

/** Longer than any greeting. A server that sends more without beginning the file session is given up. */
const MAX_GREETING_BYTES = 64 * 1024;
/** A start file that has asked a question waits for an answer that nobody can give. */
const SILENCE_MS = 20_000;
/** The error message shows so much of the greeting when no file session follows it. */
const SHOWN_CHARS = 200;

/** The first packet begins with its length, its kind, and a version of the protocol. */
const VERSION_PACKET = 2;
const NEWEST_VERSION = 6;
const HEAD_BYTES = 9;
const MAX_PACKET_BYTES = 256 * 1024;

/** The channel of a file session, as the library reads it. */
export interface FileChannel {
  /** True on the side that serves the files. */
  server: boolean;
  /** The version of the protocol; below zero until the server has said it. */
  _version: number;
  /** Takes bytes that have arrived; null is the end. */
  push(data: Buffer | null): void;
  emit(event: 'error', error: Error): boolean;
  emit(event: 'ready'): boolean;
  destroy(): void;
}

/**
 * The start files of a login may print text before the first packet of a file session, and the library would
 * take that text for a packet.
 */
export function passOverGreetings(channels: { prototype: FileChannel }): void {
  const { push } = channels.prototype;
  channels.prototype.push = function (data) {
    this.push = this.server ? push : passOverGreeting(this, push);
    this.push(data);
  };
}

function passOverGreeting(channel: FileChannel, push: FileChannel['push']): FileChannel['push'] {
  let greeting = '';
  let length = 0;
  let rest: Buffer = Buffer.alloc(0);
  const giveUp = () => {
    clearTimeout(limit);
    channel.push = () => {};
    channel.emit('error', new Error(say('SFTP_NOT_BEGUN', { text: greeting.trim() })));
    channel.destroy();
  };
  const limit = setTimeout(giveUp, SILENCE_MS).unref();
  const begin = (bytes: Buffer | null) => {
    clearTimeout(limit);
    channel.push = push;
    channel.push(bytes);
    // The library holds `ready` back until the server has said how long packets may be, which nobody has to
    // wait for.
    if (channel._version >= 0) channel.emit('ready');
  };
  return (data) => {
    if (!data) return begin(null);
    const bytes = Buffer.concat([rest, data]);
    const at = findFirstPacket(bytes);
    if (at >= 0) return begin(bytes.subarray(at));
    greeting = (greeting + data).slice(0, SHOWN_CHARS);
    length += data.length;
    rest = bytes.subarray(1 - HEAD_BYTES);
    if (length > MAX_GREETING_BYTES) giveUp();
  };
}

/** Gives the position of the first packet, or -1. No text contains such a sequence of bytes. */
function findFirstPacket(bytes: Buffer): number {
  for (let at = bytes.indexOf(0); at >= 0 && at + HEAD_BYTES <= bytes.length; at = bytes.indexOf(0, at + 1)) {
    const length = bytes.readUInt32BE(at);
    const isHead = length >= HEAD_BYTES - 4 && length <= MAX_PACKET_BYTES && bytes[at + 4] === VERSION_PACKET;
    if (isHead && bytes.readUInt32BE(at + 5) <= NEWEST_VERSION) return at;
  }
  return -1;
}
