import { MARKER, splitSections } from './sections';

/** What stays the same while a connection lasts. */
export interface StaticInfo {
  name: string;
  version: string;
  modelName: string;
}

/** The release file is read as text: run by a shell, it could do anything. */
export const SSH_MONITOR_STATIC_COMMAND = [
  `printf '${MARKER}os\\n'`,
  'if [ -r /etc/os-release ]; then cat /etc/os-release; elif [ -r /usr/lib/os-release ]; then cat /usr/lib/os-release; fi',
  `printf '\\n${MARKER}model\\n'`,
  "awk '/^(model name|Hardware|Processor)[ \t]*:/ { print; exit }' /proc/cpuinfo",
].join('\n');

/** What a server doesn't tell is empty. */
export function parseStatic(output: string): StaticInfo {
  const sections = splitSections(output);
  const os = sections.get('os') ?? '';
  const model = sections.get('model') ?? '';
  return {
    name: releaseField(os, 'NAME'),
    version: releaseField(os, 'VERSION'),
    modelName: /^(?:model name|Hardware|Processor)\s*:[ \t]*(.*)$/m.exec(model)?.[1] ?? '',
  };
}

function releaseField(text: string, name: string): string {
  const value = new RegExp(`^${name}=(.*)$`, 'm').exec(text)?.[1]?.trim() ?? '';
  return /^(["'])(.*)\1$/.exec(value)?.[2] ?? value;
}
