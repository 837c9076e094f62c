import { say } from '../../common/say';

/** Longer than any greeting; a server that never comes to its files mustn't talk for ever. */
const MAX_GREETING_BYTES = 64 * 1024;
/** A start file that has asked something waits for an answer that nobody can give. */
const SILENCE_MS = 20_000;
/** Of the text, when no files follow it. */
const SHOWN_CHARS = 200;

/** Its length, its kind, and a version of the protocol: so much of it stands in no text. */
const FIRST_PACKET = /\0[\0-\x03][^]{2}\x02\0{3}[\0-\x06]/;
const FIRST_PACKET_BYTES = 9;

/** The channel of a file session, as the library reads it. */
export interface FileChannel {
  /** At the other end of such a session. */
  server: boolean;
  /** Takes what has come; null is the end. */
  push(data: Buffer | null): void;
  emit(event: 'error', error: Error): boolean;
  destroy(): void;
}

/**
 * What the start files of a login print comes before the first packet of a file session, and the library would take
 * it for one.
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
  };
  return (data) => {
    if (!data) return begin(null);
    const bytes = Buffer.concat([rest, data]);
    const at = bytes.latin1Slice().search(FIRST_PACKET);
    if (at >= 0) return begin(bytes.subarray(at));
    greeting = (greeting + data).slice(0, SHOWN_CHARS);
    length += data.length;
    rest = bytes.subarray(1 - FIRST_PACKET_BYTES);
    if (length > MAX_GREETING_BYTES) giveUp();
  };
}
