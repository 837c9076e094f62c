import type { AgentToolCallDTO } from '../../../types/agent_contract';
import type { AgentFindings, ShownFile } from '../../../types/agent_findings';
import { recordOf, textOf } from './run_steps';

/** Where to read what a call has written into a file of a server. Each call has one of these, or several. */
export interface WrittenText {
  /** The file as the person saw it on the card of the call. */
  seen: ShownFile | undefined;
  /** The places that were replaced. */
  places: { find: string; replace: string }[] | undefined;
  /** All of the new text. */
  content: string | undefined;
  /** The id under which the run has kept the new text. */
  artifactId: string | undefined;
}

export const UPLOADS = ['file_upload_artifact', 'ftp_upload_artifact'];

/** Undefined for a call that writes no text, or of which none is kept, as for files of this machine. */
export function writtenBy({ toolName, arguments: args, output }: AgentToolCallDTO): WrittenText | undefined {
  const { operations, content, artifactId, found } = args;
  const { source } = recordOf(recordOf(output).data);
  const { files = [], changed }: AgentFindings = recordOf(found);
  const written = {
    // The card of a command shows files that others have written.
    seen: changed === undefined ? files.find(({ before }) => before !== undefined) : undefined,
    places: Array.isArray(operations)
      ? operations.map(recordOf).map((one) => ({ find: textOf(one.find), replace: textOf(one.replace) }))
      : undefined,
    content: typeof content === 'string' ? content : undefined,
    artifactId: textOf(UPLOADS.includes(toolName) ? artifactId : recordOf(source).artifactId) || undefined,
  };
  return Object.values(written).some((way) => way !== undefined) ? written : undefined;
}
