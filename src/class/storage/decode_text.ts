export interface DecodedText {
  text: string;
  /** The bytes are no valid UTF-8, so saving the text would change more than was edited. */
  readOnly: boolean;
}

export function decodeText(bytes: Buffer): DecodedText {
  const read = (fatal: boolean) => new TextDecoder('utf-8', { fatal, ignoreBOM: true }).decode(bytes);
  try {
    return { text: read(true), readOnly: false };
  } catch {
    return { text: read(false), readOnly: true };
  }
}
