/** What tools for files check of their arguments before they ask a server for anything. */
import { Refusal } from '../../../common/errors';
import type { AgentResourceKind, AgentResourceRef } from '../../../types/agent_resource';
import type { TextEncoding } from '../../../types/text_encoding';
import { OLDER_TEXT_ENCODINGS } from '../../storage/older_text';
import { agentResourceRefKey } from '../policy/resource_refs';

const RESOURCE_PATH_MAX_CHARS = 4096;
/** Leaves room for the rest of a result that the model is shown whole. */
export const RESOURCE_READ_MAX_BYTES = 16_000;
export const RESOURCE_WRITE_MAX_BYTES = 64 * 1024;
export const RESOURCE_TRANSFER_MAX_BYTES = 8 * 1024 * 1024;
const MAX_OFFSET = 2 ** 40;

/** Only one spelling, so that what was approved is what is touched. */
export function validateResourcePath(value: unknown, field = 'path'): string {
  const isAbsolute = typeof value === 'string' && value.startsWith('/');
  if (!isAbsolute || value.length > RESOURCE_PATH_MAX_CHARS || /[\0\r\n]/.test(value))
    throw new Refusal(`${field} 必须是合法的绝对路径`);
  const [, ...names] = value.split('/');
  if (value !== '/' && names.includes('')) throw new Refusal(`${field} 路径格式无效`);
  if (names.includes('.') || names.includes('..')) throw new Refusal(`${field} 不能包含相对路径段`);
  return value;
}

export function boundedResourceRead(value: unknown, fallback = RESOURCE_READ_MAX_BYTES): number {
  if (value === undefined) return fallback;
  if (!isWithin(value, 1, RESOURCE_READ_MAX_BYTES))
    throw new Refusal(`limit 必须是 1 到 ${RESOURCE_READ_MAX_BYTES} 之间的整数`);
  return value;
}

/** Of the tools that read a text. */
export const READ_IN = {
  type: 'string',
  enum: OLDER_TEXT_ENCODINGS,
  description: '仅在内容显示为乱码时指定文件的编码',
};

export function validateEncoding(value: unknown): TextEncoding | undefined {
  if (value === undefined) return undefined;
  const encoding = OLDER_TEXT_ENCODINGS.find((known) => known === value);
  if (!encoding) throw new Refusal(`encoding 必须是 ${OLDER_TEXT_ENCODINGS.join('、')} 之一`);
  return encoding;
}

export function boundedResourceOffset(value: unknown = 0): number {
  if (!isWithin(value, 0, MAX_OFFSET)) throw new Refusal('offset 必须是合法的非负整数');
  return value;
}

const isWithin = (value: unknown, min: number, max: number): value is number =>
  Number.isInteger(value) && Number(value) >= min && Number(value) <= max;

export function validateResourceContent(value: unknown): { content: string; bytes: number } {
  if (typeof value !== 'string') throw new Refusal('content 必须是 UTF-8 文本字符串');
  const bytes = Buffer.byteLength(value);
  if (bytes > RESOURCE_WRITE_MAX_BYTES)
    throw new Refusal(`content 不能超过 ${RESOURCE_WRITE_MAX_BYTES} 字节`);
  if (value.includes('\0')) throw new Refusal('content 不能包含 NUL 字节');
  return { content: value, bytes };
}

export function validateOverwrite(value: unknown = false): boolean {
  if (typeof value !== 'boolean') throw new Refusal('overwrite 必须是布尔值');
  return value;
}

/** Digits count as they are written: the number 644 is "0644". */
export function validatePosixMode(value: unknown): { text: string; mode: number } {
  const digits = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
  if (!/^[0-7]{3,4}$/.test(digits)) throw new Refusal('mode must be an octal permission value');
  const mode = Number.parseInt(digits, 8);
  if (mode > 0o777) throw new Refusal('mode contains unsupported special bits');
  return { text: octal(mode), mode };
}

export const octal = (mode: number): string => mode.toString(8).padStart(4, '0');

export function validateTransferBuffer(value: unknown): Buffer {
  if (!Buffer.isBuffer(value)) throw new Refusal('transfer content must be bytes');
  if (value.length > RESOURCE_TRANSFER_MAX_BYTES)
    throw new Refusal(`transfer content exceeds ${RESOURCE_TRANSFER_MAX_BYTES} bytes`);
  return value;
}

export function requireResourceTarget(
  ref: AgentResourceRef | undefined,
  kind: AgentResourceKind,
  boundTargets: readonly AgentResourceRef[],
): AgentResourceRef {
  if (ref?.kind !== kind) throw new Refusal(`工具需要 ${kind} 目标资源`);
  const key = agentResourceRefKey(ref);
  if (!boundTargets.some((bound) => agentResourceRefKey(bound) === key))
    throw new Refusal('目标资源不属于当前 Agent 运行');
  return ref;
}

/** Of a path with a link in it: the model can name the real one, and that is what gets judged and approved. */
export const leadsElsewhere = (real: string) => new Refusal(`路径经过符号链接，请改用真实路径：${real}`);

export const nameTaken = () => new Refusal('目标文件已存在；请明确提供 overwrite=true');
export const noPlainFile = () => new Refusal('目标路径不是普通文件');
