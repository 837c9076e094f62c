/*
 * Replaces passages in a text file on a server and leaves the rest as it is. Both the look before
 * an approval and the execution read the file anew and work out the new text in the same way. The
 * look hands on the digest of what it has read, and the execution refuses if the file has another
 * digest by then. `patchText` takes its reader as an argument, so the same steps can serve files
 * that are reached in another way.
 */
import { applyTextPatch, normalizePatchOperations, PATCH_LIMITS } from '../../resources/text_patch';
import { changedSince, findingsOf, showFile } from '../findings';
import { findHarm } from '../held_back';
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
import { type RemoteText, readInItsEncoding } from './whole_text';

/**
 * The schema tells the model the limits; `normalizePatchOperations` checks the operations again
 * when the tool runs. Without `expectedCount`, a `find` that occurs twice is refused.
 */
export const PATCH_OPERATIONS = {
  type: 'array',
  minItems: 1,
  maxItems: PATCH_LIMITS.operations,
  items: schemaOf(
    {
      find: { type: 'string', minLength: 1, maxLength: PATCH_LIMITS.textChars },
      replace: { type: 'string', maxLength: PATCH_LIMITS.textChars },
      expectedCount: { type: 'integer', minimum: 1, maximum: PATCH_LIMITS.count },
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
    // The command is built and dropped: whatever building it refuses is refused now, before
    // somebody is asked to approve the change.
    buildAtomicFileWriteCommand(path, sha256, content, validator, encoding);
    const harm = await findHarm(context, { path, text: content, before });
    return { sha256, ...harm, files: [await showFile(context, { path, before, after: content })] };
  },
  async execute(context, args) {
    const { path, before, sha256, encoding, content, validator, applied } = await patch(context, args);
    // There are findings only if a look went ahead of this call. Without them the patch goes on
    // with the file as it is now.
    const found = findingsOf(args);
    if (found && found.sha256 !== sha256) throw changedSince(path);
    // The digest belongs to the very text that was patched, so the write can tell whether the file
    // has changed since it was read.
    const change = { path, expectedSha256: sha256, content, validator };
    const { data: write, ...result } = await replaceFile(context, change, { content: before, encoding });
    return { ...result, data: { path, originalSha256: sha256, operations: applied, write } };
  },
});

async function patch(context: AgentToolContext, args: Record<string, unknown>) {
  const patched = await patchText(args.operations, validateCanonicalPath(args.path), (path, words) =>
    readInItsEncoding(context, path, SSH_FILE_WRITE_MAX_BYTES, { words }),
  );
  return { ...patched, validator: args.validator };
}

/**
 * Applies the replacements to the text of a file, but writes nothing. `read` gets the words that the text
 * should hold.
 */
export async function patchText(
  asked: unknown,
  path: string,
  read: (path: string, words: readonly string[]) => Promise<RemoteText>,
) {
  // Malformed operations and masked secrets are refused before `read` is called, so they cost no
  // trip to the server.
  const operations = normalizePatchOperations(asked);
  // Only the new texts are checked for masked secrets: the rest of the file stays as it is.
  for (const { replace } of operations) refuseRedacted(replace);
  // The words help to settle the encoding: bytes that are valid in both GBK and a Western encoding
  // hold "Öffnung" in only one of them.
  const words = operations.map(({ find }) => find);
  const { content: before, sha256, encoding } = await read(path, words);
  return { path, before, sha256, encoding, ...applyTextPatch(before, operations) };
}
