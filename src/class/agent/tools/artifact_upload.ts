/*
 * Builds the two tools that write a stored text of the run to a file, one for servers reached over
 * SSH and one for FTP sites. Both read and check their input in the same way, once when the call
 * is looked at and again when it is carried out. The look reports possible harm and the file that
 * would be replaced. Carrying it out repeats the check for harm, compares the file with what the
 * look found, and only then hands the bytes to the execution router.
 */
import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import { sha256Of } from '../resources/file_content';
import {
  RESOURCE_TRANSFER_MAX_BYTES,
  requireResourceTarget,
  validateOverwrite,
  validateResourcePath,
} from '../resources/file_input';
import { KEPT_BYTES } from '../resources/ftp_way_back';
import { changedSince, findingsOf } from './findings';
import { findHarm, holdBackHarm } from './held_back';
import { schemaOf } from './schema';
import { lookAtReplaced } from './seen_files';
import { refuseRedacted } from './server/file_write';
import type { AgentTool } from './tool';
import { withWayBack } from './way_back';
import { readArtifactText } from './whole_artifact';

export const fileUploadArtifactTool = uploadTool(
  'file_upload_artifact',
  '将当前 Agent Run 的有界 Artifact 通过 SFTP 原子上传到 Terminal 目标；默认拒绝覆盖',
  'terminal',
  ['remote-linux-ssh', 'remote-linux-sftp'],
);

export const ftpUploadArtifactTool = uploadTool(
  'ftp_upload_artifact',
  '将当前 Agent Run 的有界 Artifact 上传到 FTP；默认拒绝覆盖',
  'ftp',
  ['ftp'],
);

/**
 * The tools differ in name, description, target kind, adapters and the size passed to the look for
 * replaced files. Whatever else changes here changes for both.
 */
function uploadTool(
  name: string,
  description: string,
  kind: 'terminal' | 'ftp',
  executionAdapterIds: string[],
): AgentTool {
  // This size tells the look up to where an FTP file is kept before it is replaced. A larger one
  // is reported as lost for good, so that the question can say it.
  const keptBytes = kind === 'ftp' ? KEPT_BYTES : 0;
  return {
    definition: {
      name,
      description,
      parameters: schemaOf(
        {
          artifactId: { type: 'string', minLength: 1, maxLength: 128 },
          path: { type: 'string', minLength: 1, maxLength: 4096 },
          overwrite: { type: 'boolean' },
        },
        ['artifactId', 'path'],
      ),
    },
    paths: { path: 'replace' },
    version: '1.0.0',
    risk: 'write',
    timeoutMs: 60_000,
    targetKinds: [kind],
    requiredCapabilities: ['artifact.upload'],
    executionAdapterIds,
    // Changes nothing on the target. It runs the same input checks as the call itself, so wrong
    // arguments are refused before a person is asked.
    async look(context, args) {
      const { text, path, overwrite } = await readUpload(context.runId, args);
      const harm = await findHarm(context, { path, text, from: '/' });
      return { ...harm, ...(await lookAtReplaced(context, path, overwrite, keptBytes)) };
    },
    // The input is read anew, as time may have passed since the look. The checks for harm and for
    // a changed file have to stay ahead of the upload, since after it the old content is already
    // replaced.
    async execute(context, args) {
      const { artifactId, bytes, text, path, overwrite } = await readUpload(context.runId, args);
      // No `before` is given: an upload that would replace a file is always asked about.
      await holdBackHarm(context, { path, text, from: '/' });
      const target = requireResourceTarget(context.targetRef, kind, context.boundTargets);
      const found = findingsOf(args);
      // Without findings there is nothing to compare, and the check is skipped. With them, a file
      // that was changed, created or removed since the look stops the call, because the agreement
      // was to replace what was seen then. The size limit isn't passed, as only `replaced` counts
      // here.
      if (found && (await lookAtReplaced(context, path, overwrite)).replaced !== found.replaced)
        throw changedSince(path);
      const uploaded = await context.executionRouter.upload(context, target, 'artifact.upload', path, bytes, {
        overwrite,
      });
      return {
        ok: true,
        data: { ...withWayBack(uploaded), artifactId, artifactSha256: await sha256Of(bytes) },
      };
    },
  };
}

/**
 * Checks in a fixed order: the form of the ID, the artifact itself, the path, then overwrite.
 * Unlike in the comparing tool the ID isn't trimmed, so one with a space around it is refused.
 */
async function readUpload(runId: string, { artifactId, ...args }: Record<string, unknown>) {
  if (typeof artifactId !== 'string' || !/^[\w-]{1,128}$/.test(artifactId))
    throw new Refusal(say('AGENT_OUTPUT_ID_INVALID'));
  const { bytes, text, type } = await readWhole(runId, artifactId);
  const path = validateResourcePath(args.path);
  if (path === '/') throw new Refusal(say('AGENT_UPLOAD_ROOT'));
  const overwrite = validateOverwrite(args.overwrite);
  // Stored tool results have their secrets masked. Written over a file, the masks would replace the real
  // ones.
  if (overwrite && type === 'tool_result') refuseRedacted(text);
  return { artifactId, bytes, text, path, overwrite };
}

/**
 * Gives the text only if it is complete, as a file that is cut off would look like a finished
 * upload.
 */
async function readWhole(runId: string, artifactId: string) {
  const { text, isWhole, type } = await readArtifactText(runId, artifactId, RESOURCE_TRANSFER_MAX_BYTES);
  const bytes = Buffer.from(text);
  // The size is checked again in bytes, since a text can be short enough in characters and still
  // too large once encoded: '😀' has a length of 2 but takes 4 bytes.
  if (!isWhole || bytes.length > RESOURCE_TRANSFER_MAX_BYTES)
    throw new Refusal(say('AGENT_OUTPUT_TOO_LARGE', { max: RESOURCE_TRANSFER_MAX_BYTES }));
  return { bytes, text, type };
}
