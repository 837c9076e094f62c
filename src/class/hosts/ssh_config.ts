/** Reads an OpenSSH client configuration, and gives the settings of each server that it names. */
import { readdir, readFile } from 'node:fs/promises';
import { homedir, userInfo } from 'node:os';
import { join, parse as parsePath, resolve, sep } from 'node:path';
import SSHConfig, { type Directive, LineType, type Section } from 'ssh-config';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import { readAddress } from '../../rules/typed_address';

const SSH_PORT = 22;
/** The depth to which `ssh` itself follows files that include each other. */
const MOST_INCLUDES = 16;

export interface ConfiguredServer {
  name: string;
  host: string;
  /** 0 if the configuration doesn't give a number. */
  port: number;
  user: string;
  /**
   * The paths of private keys. The first one that exists counts; if there are none, `ssh` uses its default
   * files.
   */
  identityFiles: string[];
  /**
   * The jump hosts on the way to the server, the nearest to this machine first. Each may have jump hosts of
   * its own.
   */
  jumps: ConfiguredServer[];
  /** The command that connects to the server, unless it only goes through a jump host. */
  proxyCommand: string;
}

type Fits = (name: string) => boolean;

interface Block {
  fits: Fits;
  /** Keywords are in lower case, in the order of the file. */
  settings: { keyword: string; value: string }[];
}

/**
 * Gives the servers that are named in full, in their order. `Match` blocks are ignored, since they can run
 * commands.
 */
export async function readSshConfig(text: string): Promise<ConfiguredServer[]> {
  const config = new SshConfigBlocks();
  await config.add(text);
  return config.lines.flatMap((names) => withoutOtherNames(names.map((name) => config.serverOf(name))));
}

/** Drops further names of a server, since a line may hold several, such as a short and a full one. */
function withoutOtherNames(servers: ConfiguredServer[]): ConfiguredServer[] {
  const known = new Set<string>();
  return servers.filter(({ host, port, user, jumps, proxyCommand }) => {
    const login = JSON.stringify([host, port, user, jumps, proxyCommand]);
    return !known.has(login) && known.add(login);
  });
}

class SshConfigBlocks {
  /** The server names in each `Host` line, each name only once. */
  readonly lines: string[][] = [];
  private readonly blocks: Block[] = [];

  async add(text: string, fits: Fits = () => true, depth = 0): Promise<void> {
    await this.addLines(parse(text), fits, depth);
  }

  private async addLines(lines: SSHConfig, fits: Fits, depth: number): Promise<void> {
    let block: Block | undefined;
    for (const line of lines) {
      if (line.type !== LineType.DIRECTIVE) continue;
      const keyword = line.param.toLowerCase();
      if (keyword === 'match') continue;
      if (keyword !== 'host' && keyword !== 'include') {
        if (!block) {
          block = { fits, settings: [] };
          this.blocks.push(block);
        }
        const value = keyword === 'proxycommand' ? wordsOf(line).join(' ') : firstWord(line);
        block.settings.push({ keyword, value });
        continue;
      }
      // Settings after an included file also have to come after it in the list.
      block = undefined;
      const words = wordsOf(line);
      if (keyword === 'include') await this.include(words, fits, depth + 1);
      else {
        const known = new Set(this.lines.flat());
        this.lines.push(words.filter((word) => !/[*?!]/.test(word) && !known.has(word)));
        const isOfLine = matcher(words);
        await this.addLines((line as Section).config, (name) => fits(name) && isOfLine(name), depth);
      }
    }
  }

  /** Reads included files. As in `ssh`, missing files are ignored. */
  private async include(patterns: string[], fits: Fits, depth: number): Promise<void> {
    if (depth > MOST_INCLUDES) return;
    for (const pattern of patterns) {
      for (const file of await filesOf(resolve(homedir(), '.ssh', fromHome(pattern)))) {
        const text = await readFile(file, 'utf8').catch(() => '');
        await this.add(text, fits, depth);
      }
    }
  }

  /**
   * `given` has the user and port that another server's `ProxyJump` names for this one, and `hop` is the
   * number of jumps so far.
   */
  serverOf(name: string, given: { user?: string; port?: number } = {}, hop = 0): ConfiguredServer {
    const settings = this.blocks.filter(({ fits }) => fits(name)).flatMap((block) => block.settings);
    const setting = (wanted: string) => settings.find(({ keyword }) => keyword === wanted)?.value;

    const host = fill(setting('hostname') ?? name, { h: name });
    const port = given.port ?? (Number.parseInt(setting('port') ?? String(SSH_PORT), 10) || 0);
    const user = given.user ?? setting('user') ?? userInfo().username;
    const tokens = { d: homedir(), h: host, n: name, p: String(port), r: user, u: userInfo().username };
    const identityFiles = settings
      .filter(({ keyword, value }) => keyword === 'identityfile' && value.toLowerCase() !== 'none')
      .map(({ value }) => resolve(fromHome(fill(value, tokens))).replace(/\.pub$/, ''));

    // Whichever of the two keywords comes first counts.
    const proxy = settings.find(({ keyword }) => keyword === 'proxyjump' || keyword === 'proxycommand');
    const isCommand = proxy?.keyword === 'proxycommand' && proxy.value.toLowerCase() !== 'none';
    const way = (isCommand ? jumpOf(proxy.value) : proxy?.value) ?? 'none';
    const hops = way.toLowerCase() === 'none' ? [] : way.split(',').map(readAddress);
    // With `Host *`, the jump host for all servers names itself. It is reached directly.
    const isItself = hops.length === 1 && hops[0]?.host === name;
    // The import looks no further than this, and servers may lead to each other in a ring.
    const isKnownFar = hop === 2 || isItself;
    const jumps = isKnownFar
      ? []
      : hops.map(({ host: next, ...login }) => this.serverOf(next, login, hop + 1));
    const proxyCommand = isCommand && way === 'none' ? proxy.value : '';
    return { name, host, port, user, identityFiles, jumps, proxyCommand };
  }
}

function parse(text: string): SSHConfig {
  try {
    return SSHConfig.parse(text);
  } catch (error) {
    throw new Refusal(say('SSH_CONFIG_INVALID', { reason: reasonOf(error) }));
  }
}

/** Finds the host in `ssh -W %h:%p host`, which people wrote before there was a keyword for jump hosts. */
function jumpOf(command: string): string | undefined {
  const [program, ...words] = command.replace(/\s-W\s*\[?%h\]?:%p/, ' -W').split(/\s+/);
  const others = words.filter((word) => word !== '-W' && word !== '-q');
  return program === 'ssh' && words.includes('-W') && others.length === 1 ? others[0] : undefined;
}

const wordsOf = ({ value }: Directive): string[] =>
  typeof value === 'string' ? [value] : value.map((part) => part.val);

/** The parser splits only some lines into words. */
function firstWord(line: Directive): string {
  const [first = ''] = wordsOf(line);
  return line.quoted ? first : (first.split(/\s/)[0] ?? '');
}

/** Matches a name if one of the patterns fits, and none that begins with "!". */
function matcher(patterns: string[]): Fits {
  const [without, within] = [true, false].map((isNegated) =>
    patterns
      .filter((pattern) => pattern.startsWith('!') === isNegated)
      .map((pattern) => wildcard(pattern.slice(isNegated ? 1 : 0))),
  );
  return (name) =>
    Boolean(within?.some((known) => known.test(name))) && !without?.some((known) => known.test(name));
}

function wildcard(pattern: string): RegExp {
  const exact = pattern.replace(/[\\^$.+()[\]{}|]/g, '\\$&');
  return new RegExp(`^${exact.replaceAll('*', '.*').replaceAll('?', '.')}$`);
}

/** The files that match a path with wildcards. */
async function filesOf(pattern: string): Promise<string[]> {
  const { root } = parsePath(pattern);
  let found = [root];
  for (const part of pattern.slice(root.length).split(sep)) {
    if (!/[*?]/.test(part)) {
      found = found.map((folder) => join(folder, part));
      continue;
    }
    const known = wildcard(part);
    const inEach = found.map(async (folder) => {
      const names = await readdir(folder).catch(() => []);
      // Hidden files only match, like in a shell, if the pattern begins with a dot too.
      const fitting = names.filter(
        (name) => known.test(name) && name.startsWith('.') === part.startsWith('.'),
      );
      return fitting.sort().map((name) => join(folder, name));
    });
    found = (await Promise.all(inEach)).flat();
  }
  return found;
}

const fromHome = (path: string) => path.replace(/^~(?=\/|$)/, homedir());

/** Replaces "%h" and similar tokens by their values. */
const fill = (text: string, tokens: Record<string, string>) =>
  text.replace(/%(.)/g, (token, letter: string) => (letter === '%' ? '%' : (tokens[letter] ?? token)));
