/** What an OpenSSH client configuration says of each server that it names. */
import { readdir, readFile } from 'node:fs/promises';
import { homedir, userInfo } from 'node:os';
import { join, parse as parsePath, resolve, sep } from 'node:path';
import SSHConfig, { type Directive, LineType, type Section } from 'ssh-config';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import { readAddress } from '../../rules/typed_address';

const SSH_PORT = 22;
/** As deep as `ssh` follows files that include each other. */
const MOST_INCLUDES = 16;

export interface ConfiguredServer {
  name: string;
  host: string;
  /** 0 where the configuration has something else than a number. */
  port: number;
  user: string;
  /** Of private keys; the first that exists counts. Without any it is the usual ones. */
  identityFiles: string[];
  /** The servers that lead there, the nearest to this machine first. Each may have such a way itself. */
  jumps: ConfiguredServer[];
  /** The command that leads there, where it is none that only passes a jump host. */
  proxyCommand: string;
}

type Fits = (name: string) => boolean;

interface Block {
  fits: Fits;
  /** Keywords in small letters, in the order of the file. */
  settings: { keyword: string; value: string }[];
}

/** The servers that are named in full, in their order. `Match` blocks are left out: they run commands. */
export async function readSshConfig(text: string): Promise<ConfiguredServer[]> {
  const config = new SshConfigBlocks();
  await config.add(text);
  return config.lines.flatMap((names) => withoutOtherNames(names.map((name) => config.serverOf(name))));
}

/** A line may hold several names of one server, such as a short and a full one. */
function withoutOtherNames(servers: ConfiguredServer[]): ConfiguredServer[] {
  const known = new Set<string>();
  return servers.filter(({ host, port, user, jumps, proxyCommand }) => {
    const login = JSON.stringify([host, port, user, jumps, proxyCommand]);
    return !known.has(login) && known.add(login);
  });
}

class SshConfigBlocks {
  /** The names in each `Host` line, none twice. */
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
      // What comes after an included file counts after it.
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

  /** Like `ssh`, does without files that aren't there. */
  private async include(patterns: string[], fits: Fits, depth: number): Promise<void> {
    if (depth > MOST_INCLUDES) return;
    for (const pattern of patterns) {
      for (const file of await filesOf(resolve(homedir(), '.ssh', fromHome(pattern)))) {
        const text = await readFile(file, 'utf8').catch(() => '');
        await this.add(text, fits, depth);
      }
    }
  }

  /** `given` is what the way to a server says of it, and `hop` how far on the way it stands. */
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

    // Either of them, whichever comes first.
    const proxy = settings.find(({ keyword }) => keyword === 'proxyjump' || keyword === 'proxycommand');
    const isCommand = proxy?.keyword === 'proxycommand' && proxy.value.toLowerCase() !== 'none';
    const way = (isCommand ? jumpOf(proxy.value) : proxy?.value) ?? 'none';
    const hops = way.toLowerCase() === 'none' ? [] : way.split(',').map(readAddress);
    // `Host *` may name a server for all others, which is reached directly itself.
    const isItself = hops.length === 1 && hops[0]?.host === name;
    // Whoever goes on asks no further than this, and servers may lead to each other.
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

/** The host in `ssh -W %h:%p host`, as people wrote it before there was a keyword for jump hosts. */
function jumpOf(command: string): string | undefined {
  const [program, ...words] = command.replace(/\s-W\s*\[?%h\]?:%p/, ' -W').split(/\s+/);
  const others = words.filter((word) => word !== '-W' && word !== '-q');
  return program === 'ssh' && words.includes('-W') && others.length === 1 ? others[0] : undefined;
}

const wordsOf = ({ value }: Directive): string[] =>
  typeof value === 'string' ? [value] : value.map((part) => part.val);

/** The parser takes only some lines apart. */
function firstWord(line: Directive): string {
  const [first = ''] = wordsOf(line);
  return line.quoted ? first : (first.split(/\s/)[0] ?? '');
}

/** Whether one of the patterns fits, and none that begins with "!". */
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

/** The files that a path with wildcards stands for. */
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
      // As in a shell, hidden files are only meant where the pattern says so.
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

/** Puts in what "%h" and its like stand for. */
const fill = (text: string, tokens: Record<string, string>) =>
  text.replace(/%(.)/g, (token, letter: string) => (letter === '%' ? '%' : (tokens[letter] ?? token)));
