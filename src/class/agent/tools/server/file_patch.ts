import { Refusal } from '../../../../common/errors';
import { isPlainRecord } from '../../../../rules/records';
import { changedSince, findingsOf, showFile } from '../findings';
import { schemaOf } from '../schema';
import type { AgentToolContext } from '../tool';
import { VALIDATORS } from './config_checks';
import { refuseRedacted, replaceFile } from './file_write';
import {
  buildAtomicFileWriteCommand,
  SSH_FILE_WRITE_MAX_BYTES,
  validateCanonicalPath,
} from './file_write_script';
import { serverTool } from './server_tool';
import { type RemoteText, readInItsEncoding } from './whole_file';

const SSH_PATCH_MAX_OPERATIONS = 20;
const SSH_PATCH_MAX_FILE_BYTES = SSH_FILE_WRITE_MAX_BYTES;
const SSH_PATCH_MAX_TEXT_CHARS = 32_768;
const MAX_COUNT = 1000;

interface PatchOperation {
  find: string;
  replace: string;
  expectedCount: number;
}

export const PATCH_OPERATIONS = {
  type: 'array',
  minItems: 1,
  maxItems: SSH_PATCH_MAX_OPERATIONS,
  items: schemaOf(
    {
      find: { type: 'string', minLength: 1, maxLength: SSH_PATCH_MAX_TEXT_CHARS },
      replace: { type: 'string', maxLength: SSH_PATCH_MAX_TEXT_CHARS },
      expectedCount: { type: 'integer', minimum: 1, maximum: MAX_COUNT },
    },
    ['find', 'replace'],
  ),
};

export const filePatchAtomicTool = serverTool({
  definition: {
    name: 'file_patch_atomic',
    description:
      '替换 Linux 文本文件中的几处文字，其余保持不变；find 必须逐字符一致。配置检查失败会自动回滚，返回的 changeId 可用 file_rollback 撤销。',
    parameters: schemaOf(
      {
        path: { type: 'string', minLength: 1, maxLength: 900 },
        operations: PATCH_OPERATIONS,
        validator: { type: 'string', enum: VALIDATORS },
      },
      ['path', 'operations'],
    ),
  },
  paths: { path: 'write' },
  version: '1.0.0',
  risk: 'write',
  timeoutMs: 90_000,
  capability: 'file.write.atomic',
  async look(context, args) {
    const { path, before, sha256, encoding, content, validator } = await patch(context, args);
    buildAtomicFileWriteCommand(path, sha256, content, validator, encoding);
    return { sha256, files: [await showFile(context, { path, before, after: content })] };
  },
  async execute(context, args) {
    const { path, before, sha256, encoding, content, validator, applied } = await patch(context, args);
    const found = findingsOf(args);
    if (found && found.sha256 !== sha256) throw changedSince(path);
    const change = { path, before, expectedSha256: sha256, content, validator };
    const { data: write, ...result } = await replaceFile(context, change, encoding);
    return { ...result, data: { path, originalSha256: sha256, operations: applied, write } };
  },
});

async function patch(context: AgentToolContext, args: Record<string, unknown>) {
  const patched = await patchText(args.operations, validateCanonicalPath(args.path), (path, words) =>
    readInItsEncoding(context, path, SSH_PATCH_MAX_FILE_BYTES, { words }),
  );
  return { ...patched, validator: args.validator };
}

/** Changes nothing yet. `read` gets the words that the text should hold. */
export async function patchText(
  asked: unknown,
  path: string,
  read: (path: string, words: readonly string[]) => Promise<RemoteText>,
) {
  const operations = normalizePatchOperations(asked);
  // The rest of the file is its own, whatever stands there.
  for (const { replace } of operations) refuseRedacted(replace);
  const words = operations.map(({ find }) => find);
  const { content: before, sha256, encoding } = await read(path, words);
  return { path, before, sha256, encoding, ...applyTextPatch(before, operations) };
}

export function normalizePatchOperations(value: unknown): PatchOperation[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > SSH_PATCH_MAX_OPERATIONS)
    throw new Refusal('operations are invalid');
  return value.map((operation, at) => {
    const name = `operations[${at}]`;
    if (!isPlainRecord(operation)) throw new Refusal(`${name} is invalid`);
    const { find, replace, expectedCount = 1 } = operation;
    if (!isText(find) || find === '') throw new Refusal(`${name}.find is invalid or too large`);
    if (!isText(replace)) throw new Refusal(`${name}.replace is invalid or too large`);
    if (!isCount(expectedCount)) throw new Refusal(`${name}.expectedCount is invalid`);
    return { find, replace, expectedCount };
  });
}

const isText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= SSH_PATCH_MAX_TEXT_CHARS && !value.includes('\0');

const isCount = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= MAX_COUNT;

const MAX_TOLD_LINES = 20;

/** Says where the text stands, so that the next attempt can tell one place from the other. */
function tellMatches(find: string, parts: readonly string[], expected: number): string {
  const subject = JSON.stringify(find.length > 80 ? `${find.slice(0, 80)}…` : find);
  if (parts.length === 1) return `未找到 ${subject}：空格、缩进和换行也必须与文件完全一致，请重新读取该处`;
  const lines: number[] = [];
  let line = 1;
  for (const part of parts.slice(0, Math.min(parts.length - 1, MAX_TOLD_LINES))) {
    line += part.split('\n').length - 1;
    lines.push(line);
    line += find.split('\n').length - 1;
  }
  const places = `${[...new Set(lines)].join('、')}${parts.length - 1 > MAX_TOLD_LINES ? ' …' : ''}`;
  return `${subject} 出现 ${parts.length - 1} 次（第 ${places} 行），预期 ${expected} 次：请在 find 中加入上下文，或设置 expectedCount`;
}

/** Each operation finds what those before it have made. */
export function applyTextPatch(text: string, operations: readonly PatchOperation[]) {
  let content = text;
  const applied = operations.map(({ find, replace, expectedCount }) => {
    const parts = content.split(find);
    const actualCount = parts.length - 1;
    if (actualCount !== expectedCount) throw new Refusal(tellMatches(find, parts, expectedCount));
    content = parts.join(replace);
    return { find, expectedCount, actualCount };
  });
  if (content === text) throw new Refusal('patch produced no content change');
  if (Buffer.byteLength(content) > SSH_PATCH_MAX_FILE_BYTES)
    throw new Refusal(`patched file exceeds ${SSH_PATCH_MAX_FILE_BYTES} bytes`);
  return { content, applied };
}
