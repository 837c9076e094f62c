import { Refusal } from '../../common/errors';
import { say } from '../../common/say';

/** Reads a connection key; either part may be empty. */
export function readConnectionKey(key: string): { url: string; token: string } {
  const parts = Buffer.from(String(key), 'base64').toString('utf8').split('|');
  const [url, token] = parts;
  if (url === undefined || token === undefined || parts.length > 2)
    throw new Refusal(say('PANEL_KEY_MALFORMED'));
  return { url, token };
}
