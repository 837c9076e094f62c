import { Refusal } from '../../common/errors';

/** What a connection key holds; either part may be empty. */
export function readConnectionKey(key: string): { url: string; token: string } {
  const parts = Buffer.from(String(key), 'base64').toString('utf8').split('|');
  const [url, token] = parts;
  if (url === undefined || token === undefined || parts.length > 2) throw new Refusal('密钥格式错误');
  return { url, token };
}
