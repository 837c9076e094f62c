import { newId } from '../../../../common/common';
import { messageOf, Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { encodeAtOnce } from '../../../storage/encoded_text';
import { holdsRedactionMark } from '../../policy/redaction';
import { AgentFileChangeStore } from '../../records/file_changes';
import { tellingWords } from '../../resources/file_text';
import type { AgentCommandResult } from '../../resources/operations';
import { machineOf } from '../../resources/saved_connections';
import { showFile } from '../findings';
import { findHarm, holdBackHarm } from '../held_back';
import { schemaOf } from '../schema';
import type { AgentToolContext } from '../tool';
import { VALIDATORS } from './config_checks';
import {
  buildAtomicFileWriteCommand,
  MAKE_BACKUP_FOLDER,
  NO_FILE,
  newFileScript,
  parseAtomicWriteOutput,
  SSH_FILE_WRITE_MAX_BYTES,
  secretRefusal,
} from './file_write_script';
import { complaintOf, executeAgentCommand, failureOf, lookOrRefuse, serverTool } from './server_tool';
import { type RemoteText, readShownText } from './whole_text';

export const fileWriteAtomicTool = serverTool({
  definition: {
    name: 'file_write_atomic',
    description:
      '写入 Linux 文本文件的全部内容。不提供 expectedSha256 时新建文件（已存在则拒绝）；提供时替换该文件，旧内容备份在登录用户的主目录。配置检查失败会自动回滚；返回的 changeId 可用 file_rollback 撤销。只改几处时请用 file_patch_atomic。',
    parameters: schemaOf(
      {
        path: { type: 'string', description: '文件的绝对路径' },
        expectedSha256: {
          type: 'string',
          description:
            '被替换文件当前的 SHA-256（file_read 一次读完时给出，否则用 file_checksum）；新建时省略',
        },
        content: {
          type: 'string',
          maxLength: SSH_FILE_WRITE_MAX_BYTES,
          description: '完整的新 UTF-8 文件内容',
        },
        validator: {
          type: 'string',
          enum: VALIDATORS,
          description:
            'nginx、Apache、sshd、sudoers 和 fstab 的配置文件总会自动检查；此参数只用于路径无法识别的配置文件',
        },
      },
      ['path', 'content'],
    ),
  },
  paths: { path: 'write' },
  version: '1.0.0',
  risk: 'write',
  timeoutMs: 35_000,
  capability: 'file.write.atomic',
  async look(context, { path, expectedSha256, content, validator }) {
    refuseRedacted(content);
    const { change } = buildAtomicFileWriteCommand(path, expectedSha256, content, validator);
    const arrival = { path: change.path, text: String(content), from: context.isExposed ? '/' : undefined };
    if (expectedSha256 === undefined) {
      await lookOrRefuse(context, newFileScript(change.path));
      return findHarm(context, arrival);
    }
    const now = await readShownText(context, change.path, { words: tellingWords(String(content)) });
    // If the old file can't be shown as text, the card has the whole new one.
    if (!now) return findHarm(context, arrival);
    if (now.sha256 !== change.expectedSha256) throw new Refusal(say('AGENT_DIGEST_DIFFERS'));
    encodeAtOnce(String(content), now.encoding);
    const files = [await showFile(context, { path: change.path, before: now.content })];
    return { files, ...(await findHarm(context, { ...arrival, before: now.content })) };
  },
  async execute(context, { path, expectedSha256, content, validator }) {
    refuseRedacted(content);
    const { change } = buildAtomicFileWriteCommand(path, expectedSha256, content, validator);
    const old =
      change.expectedSha256 === NO_FILE
        ? undefined
        : await readShownText(context, change.path, {
            maxBytes: SSH_FILE_WRITE_MAX_BYTES,
            words: tellingWords(String(content)),
          });
    return replaceFile(context, { path, expectedSha256, content, validator }, old);
  },
});

/** Refuses a text with masked secrets: written to a file, the masks would replace the real ones. */
export function refuseRedacted(text: unknown): void {
  if (typeof text === 'string' && holdsRedactionMark(text)) throw secretRefusal();
}

/**
 * Puts a text into a file and records the change. The record is made first, and says afterwards how the
 * change has ended, or that nobody knows. The last parameter is the old text, as far as it is known; the new
 * one gets its encoding.
 */
export async function replaceFile(
  context: AgentToolContext,
  { path, expectedSha256, content, validator }: Record<string, unknown>,
  { content: before, encoding }: Partial<RemoteText> = {},
): Promise<AgentToolResult> {
  const written = buildAtomicFileWriteCommand(path, expectedSha256, content, validator, encoding);
  const { change, commandFor } = written;
  // Once the model knows a secret, its texts count as files from elsewhere.
  const from = context.isExposed ? '/' : undefined;
  await holdBackHarm(context, { path: change.path, text: String(content), before, from });
  const changeId = newId();
  const backupFolder = await makeBackupFolder(context);
  const backupPath = `${backupFolder}/${changeId}`;
  const store = new AgentFileChangeStore();
  const place = machineOf('terminal', context.terminalId ?? '');
  const record = await store.create(context, { id: changeId, place, backupPath, ...change });
  const unknown = (error: string, details = {}): AgentToolResult => {
    store.markWriteOutcome(record, 'unknown', error);
    return { ok: false, data: { changeId, ...details }, error };
  };
  try {
    const execution = await executeAgentCommand(context, commandFor(backupPath), {
      timeoutMs: 30_000,
      runsToEnd: true,
    });
    if (execution.truncated) return unknown(say('AGENT_WRITE_TRUNCATED'), { status: 'unknown' });
    const result = readResult(execution);
    if (!result) {
      const error = complaintOf(execution);
      if (!hasGivenUp(execution)) return unknown(error, { execution });
      store.markWriteOutcome(record, 'failed', error);
      return { ok: false, data: { execution }, error };
    }
    const originalSha256 = change.expectedSha256 === NO_FILE ? NO_FILE : result.originalSha256;
    const data = { changeId, path: change.path, ...result, originalSha256 };
    if (result.status === 'applied') {
      store.markApplied(record, originalSha256);
      const warning = result.validationCode !== 0 && {
        warning: say(wasChecked(result) ? 'AGENT_STILL_REFUSED' : 'AGENT_NOT_CHECKED'),
      };
      return { ok: true, data: { ...data, backupPath, ...warning } };
    }
    const isRolledBack = result.status === 'rolled_back';
    const reason = isRolledBack ? say('AGENT_CHECK_ROLLED_BACK') : say('AGENT_CHECK_NOT_ROLLED_BACK');
    const error = `${reason}：${result.validationOutput || result.validationCode}`;
    const status = isRolledBack ? 'rolled_back_validation_failed' : 'rollback_failed';
    store.markWriteOutcome(record, status, error, originalSha256);
    return { ok: false, data, error };
  } catch (error) {
    return unknown(messageOf(error), { status: 'unknown' });
  }
}

const NO_SUCH_COMMAND = 127;

/**
 * Whether the program has judged its settings. Without root, `nginx -t` fails over its log and its keys, also if
 * the settings are right.
 */
function wasChecked({
  validationCode,
  validationOutput,
}: ReturnType<typeof parseAtomicWriteOutput>): boolean {
  const [reason] = /\[emerg\].*/.exec(validationOutput) ?? [validationOutput];
  return validationCode !== NO_SUCH_COMMAND && !/permission denied/i.test(reason);
}

async function makeBackupFolder(context: AgentToolContext): Promise<string> {
  const execution = await executeAgentCommand(context, MAKE_BACKUP_FOLDER);
  const failure = failureOf(execution);
  if (failure) throw new Refusal(say('AGENT_NO_BACKUP_PLACE', { reason: failure }));
  return execution.stdout.trimEnd();
}

/** Whether the script has ended with one of the codes that it uses only before it touches the file. */
const hasGivenUp = ({ exitCode }: AgentCommandResult): boolean =>
  exitCode !== null && exitCode >= 65 && exitCode <= 77;

/** Undefined if the script has ended before it had anything to tell. */
function readResult({ stdout }: AgentCommandResult) {
  try {
    return parseAtomicWriteOutput(stdout);
  } catch {
    // The caller then reports the server's own error, which tells more than that lines are missing.
    return undefined;
  }
}
