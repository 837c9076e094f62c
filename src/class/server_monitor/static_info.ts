import { linesOf, MARKER, splitSections } from './sections';

/** Facts about a server that stay the same while a connection lasts. */
export interface StaticInfo {
  name: string;
  version: string;
  modelName: string;
  /** The interface of the default route, or the empty text. */
  routeInterface: string;
}

/** The release file is read as text: run by a shell, it could do anything. */
export const SSH_MONITOR_STATIC_COMMAND = [
  `printf '${MARKER}os\\n'`,
  'if [ -r /etc/os-release ]; then cat /etc/os-release; elif [ -r /usr/lib/os-release ]; then cat /usr/lib/os-release; fi',
  `printf '\\n${MARKER}model\\n'`,
  "awk '/^(model name|Hardware|Processor)[ \t]*:/ { print; exit }' /proc/cpuinfo",
  `printf '\\n${MARKER}route\\n'`,
  // Both commands end at the first match: a router has a million other routes.
  'awk \'$2 == "00000000" && $8 == "00000000" { print $1; exit }\' /proc/net/route',
  'awk \'$1 ~ /^0+$/ && $2 == "00" && $NF != "lo" { print $NF; exit }\' /proc/net/ipv6_route',
].join('\n');

/** Fields that a server doesn't tell are empty. */
export function parseStatic(output: string): StaticInfo {
  const sections = splitSections(output);
  const [os = '', model = ''] = ['os', 'model'].map((name) => linesOf(sections.get(name) ?? '').join('\n'));
  return {
    name: releaseField(os, 'NAME'),
    version: releaseField(os, 'VERSION') || releaseField(os, 'VERSION_ID'),
    modelName: /^(?:model name|Hardware|Processor)\s*:[ \t]*(.*)$/m.exec(model)?.[1] ?? '',
    routeInterface: linesOf(sections.get('route') ?? '')[0] ?? '',
  };
}

function releaseField(text: string, name: string): string {
  const value = new RegExp(`^${name}=(.*)$`, 'm').exec(text)?.[1]?.trim() ?? '';
  return /^(["'])(.*)\1$/.exec(value)?.[2] ?? value;
}
