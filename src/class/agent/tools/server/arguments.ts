/** What tools for servers check of their arguments before they send anything. */
import { Refusal } from '../../../../common/errors';

const MAX_PATH_CHARS = 1024;

/** Only one spelling, so that what was approved is what is touched. */
export function validateFilePath(value: unknown, label = '文件路径', maxChars = MAX_PATH_CHARS): string {
  if (typeof value !== 'string' || !value.startsWith('/')) throw new Refusal(`${label}必须是绝对路径`);
  if (value.length > maxChars || /[\0\r\n]/.test(value)) throw new Refusal(`${label}不合法`);
  const [, ...names] = value.split('/');
  if (value !== '/' && names.includes('')) throw new Refusal(`${label}必须是规范绝对路径`);
  if (names.includes('.') || names.includes('..')) throw new Refusal(`${label}不能包含相对路径段`);
  return value;
}

export function boundedInteger(value: unknown, fallback: number, min: number, max: number, label: string) {
  const number = value === undefined ? fallback : value;
  if (typeof number !== 'number') throw new Refusal(`${label}必须是整数`);
  if (!Number.isSafeInteger(number) || number < min || number > max)
    throw new Refusal(`${label}必须是 ${min} 到 ${max} 之间的整数`);
  return number;
}

/** The same where digits in a text will do. */
export const convertedInteger: typeof boundedInteger = (value, ...limits) =>
  boundedInteger(value === undefined ? undefined : Number(value), ...limits);

/** The same with one message for whatever isn't such a number. */
export const integerWithin: typeof boundedInteger = (value, ...limits) =>
  boundedInteger(value === undefined || typeof value === 'number' ? value : Number.NaN, ...limits);
