/*
 * Asks osascript for the clipboard. Without a format the script lists the board's types as JSON;
 * with one it returns that type's data as base64, which survives the trip through text output.
 */
import type { ShellClipboard } from '../types';
import type { RunTool } from './tools';

const SCRIPT = `
function run([format]) {
  ObjC.import('AppKit');
  const board = $.NSPasteboard.generalPasteboard;
  if (!format) return JSON.stringify(ObjC.deepUnwrap(board.types) || []);
  const data = board.dataForType(format);
  return data.isNil() ? '' : ObjC.unwrap(data.base64EncodedStringWithOptions(0));
}`;

/** Reads the clipboard of macOS by a script that the system runs. */
export function macosClipboard(run: RunTool): ShellClipboard {
  const ask = async (...args: string[]) =>
    (await run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', SCRIPT, ...args])).trim();
  // A format that the board lacks gives no text, and so an empty buffer.
  const readBytes = async (format: string) => Buffer.from(await ask(format), 'base64');
  return {
    formats: async () => JSON.parse(await ask()) as string[],
    readBytes,
    readText: async (format) => (await readBytes(format)).toString('utf8'),
  };
}
