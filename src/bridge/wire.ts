/**
 * The text form in which calls, answers and events are sent between page and main process. Plain JSON loses
 * `undefined`, NaN, the infinities, 64-bit integers and bytes, so each of them gets a mark. Long texts are
 * added after the head without quoting, since quoting them costs more than everything else together. The
 * pieces of a packed list are sent before the message, each in a frame of its own.
 */

import { PackedList } from '../types/packed_list';

export type Message =
  | [kind: 'call', id: number, channel: string, args: unknown[]]
  | [kind: 'answer', id: number, value: unknown]
  | [kind: 'failure', id: number, message: string]
  | [kind: 'event', channel: string, payload: unknown];

/** A text, or the bytes of one. */
export type Frame = string | Uint8Array<ArrayBuffer>;

const MARK = '\u0001';
/** For a text shorter than this, quoting is cheaper than adding it after the head. */
const LONG_TEXT = 512;
const FULL_FRAME = 64 * 1024;
const PLAIN = '0';
const MARKED = '1';

type Mark =
  | { [MARK]: 'undefined' }
  | { [MARK]: 'number'; value: string }
  | { [MARK]: 'bigint'; value: string }
  | { [MARK]: 'bytes'; value: string }
  | { [MARK]: 'text'; length: number }
  | { [MARK]: 'list'; pieces: number }
  | { [MARK]: 'record'; value: Record<string, unknown> };

/**
 * Writes messages into frames, in order. A frame ends once it is full: JavaScript engines store texts above
 * 128 KiB separately, and each of those costs fifteen times as much.
 */
export function encodeMessages(messages: Message[]): Frame[] {
  const frames: Frame[] = [];
  for (let at = 0; at < messages.length; ) {
    const texts: Texts = { long: [], length: 0, pieces: [] };
    const packed: unknown[] = [];
    let mark = PLAIN;
    while (at < messages.length && texts.length < FULL_FRAME) {
      const message = messages[at++];
      const one = pack(message, texts);
      if (one !== message) mark = MARKED;
      packed.push(one);
    }
    const head = mark + JSON.stringify(packed);
    frames.push(...texts.pieces, texts.long.length === 0 ? head : `${head}\n${texts.long.join('')}`);
  }
  return frames;
}

/**
 * Like `encodeMessages`, but a message that can't be sent, for example because it refers to itself, is given
 * back, and the others are still sent.
 */
export function encodeWhatTravels(
  messages: Message[],
  refuse: (message: Message, reason: string) => void,
): Frame[] {
  try {
    return encodeMessages(messages);
  } catch (error) {
    if (messages.length > 1) return messages.flatMap((one) => encodeWhatTravels([one], refuse));
    for (const message of messages) refuse(message, `This value cannot be sent: ${error}`);
    return [];
  }
}

/** Reads the messages in a frame. Pieces of a packed list are kept in `pieces` until their message comes. */
export function decodeMessages(frame: string, pieces: unknown[][] = []): Message[] {
  if (frame.startsWith('[')) {
    pieces.push(JSON.parse(frame));
    return [];
  }
  if (frame.startsWith(PLAIN)) return JSON.parse(frame.slice(1)) as Message[];
  // JSON never holds a bare line feed, so the first one ends the head.
  const end = frame.indexOf('\n');
  const head = JSON.parse(end < 0 ? frame.slice(1) : frame.slice(1, end));
  return unpack(head, { text: frame, at: end + 1, pieces }) as Message[];
}

interface Texts {
  /** The texts that are added after the head. */
  long: string[];
  /** The length of all texts, including those in the head. */
  length: number;
  pieces: Uint8Array<ArrayBuffer>[];
}

/** Replaces what JSON would lose. If there is nothing to replace, gives the same value without copying it. */
function pack(value: unknown, texts: Texts): unknown {
  switch (typeof value) {
    case 'undefined':
      return { [MARK]: 'undefined' } satisfies Mark;
    case 'number':
      return Number.isFinite(value) ? value : ({ [MARK]: 'number', value: String(value) } satisfies Mark);
    case 'bigint':
      return { [MARK]: 'bigint', value: String(value) } satisfies Mark;
    case 'string':
      texts.length += value.length;
      // A lone surrogate is only preserved when it is quoted.
      if (value.length < LONG_TEXT || !value.isWellFormed()) return value;
      texts.long.push(value);
      return { [MARK]: 'text', length: value.length } satisfies Mark;
    case 'object':
      if (value === null) return null;
      if (Array.isArray(value)) return packList(value, texts);
      if (value instanceof PackedList) {
        texts.pieces.push(...value.pieces);
        return { [MARK]: 'list', pieces: value.pieces.length } satisfies Mark;
      }
      if (ArrayBuffer.isView(value)) return { [MARK]: 'bytes', value: toBase64(value) } satisfies Mark;
      return packRecord(value as Record<string, unknown>, texts);
    default:
      return value;
  }
}

function packList(list: unknown[], texts: Texts): unknown[] {
  let copy: unknown[] | undefined;
  for (let at = 0; at < list.length; at++) {
    const packed = pack(list[at], texts);
    if (packed !== list[at] && !copy) copy = list.slice();
    if (copy) copy[at] = packed;
  }
  return copy ?? list;
}

function packRecord(record: Record<string, unknown>, texts: Texts): Record<string, unknown> {
  let copy: Record<string, unknown> | undefined;
  for (const key of Object.keys(record)) {
    const packed = pack(record[key], texts);
    if (packed !== record[key] && !copy) copy = { ...record };
    if (copy) copy[key] = packed;
  }
  const result = copy ?? record;
  return MARK in record ? ({ [MARK]: 'record', value: result } satisfies Mark) : result;
}

interface Rest {
  text: string;
  at: number;
  pieces: unknown[][];
}

function unpack(value: unknown, rest: Rest): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) {
    for (let at = 0; at < value.length; at++) value[at] = unpack(value[at], rest);
    return value;
  }
  return MARK in value ? unmark(value as Mark, rest) : unpackRecord(value as Record<string, unknown>, rest);
}

function unpackRecord(record: Record<string, unknown>, rest: Rest): Record<string, unknown> {
  for (const key of Object.keys(record)) record[key] = unpack(record[key], rest);
  return record;
}

function unmark(mark: Mark, rest: Rest): unknown {
  switch (mark[MARK]) {
    case 'undefined':
      return undefined;
    case 'number':
      return Number(mark.value);
    case 'bigint':
      return BigInt(mark.value);
    case 'bytes':
      return Uint8Array.from(atob(mark.value), (character) => character.charCodeAt(0));
    case 'text': {
      const from = rest.at;
      rest.at += mark.length;
      return rest.text.slice(from, rest.at);
    }
    case 'list':
      return rest.pieces.splice(0, mark.pieces).flat();
    case 'record':
      return unpackRecord(mark.value, rest);
  }
}

function toBase64(view: ArrayBufferView): string {
  const bytes = new Uint8Array(view.buffer, view.byteOffset, view.byteLength);
  let text = '';
  // The bytes are converted in parts, since an engine limits the number of arguments in a call.
  for (let at = 0; at < bytes.length; at += 8192) {
    text += String.fromCharCode(...bytes.subarray(at, at + 8192));
  }
  return btoa(text);
}
