/** What the archive of a folder may hold, so that unpacking it can write nowhere else. */
import { isLocalName } from '../local/path';
import { SftpTransferError } from './errors';
import { refuseUnsafe } from './tree_stamp';

/** Bounds what is remembered of an archive: every name of it. */
const MOST_INDEX_BYTES = 64 * 1024 * 1024;
const MAX_PATH_LENGTH = 8192;
const TYPES = ['File', 'Directory', 'SymbolicLink', 'Link'] as const;

/** As tar names it; "Link" is a second name of a file. */
type MemberType = (typeof TYPES)[number];

interface Member {
  path: string;
  type: MemberType;
  /** The text of a link, else empty. */
  link: string;
}

export interface ArchiveEntry {
  path: string;
  type: string;
  linkpath?: string | undefined;
}

export interface ArchiveLink {
  path: string;
  type: 'SymbolicLink' | 'Link';
  /** A symbolic link's text as it stands; another name's file from the top of the archive. */
  target: string;
}

export interface ArchiveManifest {
  files: number;
  /** As many as a list of all paths has; a name may hold line breaks. */
  lines: number;
  links: ArchiveLink[];
}

export interface ArchiveRules {
  /** The only name at the top. */
  filename: string;
  /** Names must be possible on this machine, and differ as they do here. */
  localNames: boolean;
  platform: string;
}

/** Takes the members of an archive in their order, and then judges how they lie together. */
export class ArchiveIndex {
  private readonly members = new Map<string, Member>();
  private bytes = 0;
  private files = 0;
  private lines = 0;

  constructor(private readonly rules: ArchiveRules) {}

  add(entry: ArchiveEntry): void {
    const path = entry.path.replace(/\/$/, '');
    const link = entry.linkpath ?? '';
    this.bytes += (path.length * 2 + link.length) * 2 + 256;
    if (this.bytes > MOST_INDEX_BYTES) throw new SftpTransferError('SFTP_TRANSFER_LIMIT');

    const type = TYPES.find((one) => one === entry.type) ?? refuseUnsafe();
    this.checkPath(path);
    const isLink = type === 'SymbolicLink' || type === 'Link';
    if (isLink) this.checkLinkText(link);
    if (type === 'Link' && this.find(link)?.type !== 'File') refuseUnsafe();
    const key = this.keyOf(path);
    if (this.members.has(key)) refuseUnsafe();
    this.members.set(key, { path, type, link: isLink ? link : '' });
    if (type === 'File') this.files += 1;
    this.lines += path.split('\n').length;
  }

  /** Fails when a member lies below a link or below nothing. A link itself may lead anywhere: it is made last. */
  finish(): ArchiveManifest {
    if (this.find(this.rules.filename)?.type !== 'Directory') refuseUnsafe();
    const links: ArchiveLink[] = [];
    for (const { path, type, link } of this.members.values()) {
      const segments = path.split('/');
      for (let depth = 1; depth < segments.length; depth += 1) {
        if (this.find(segments.slice(0, depth).join('/'))?.type !== 'Directory') refuseUnsafe();
      }
      if (type === 'SymbolicLink' || type === 'Link') links.push({ path, type, target: link });
    }
    return { files: this.files, lines: this.lines, links };
  }

  private checkPath(path: string): void {
    const { filename, localNames, platform } = this.rules;
    const segments = path.split('/');
    if (segments[0] !== filename || path.length > MAX_PATH_LENGTH) refuseUnsafe();
    if (segments.some((name) => name === '' || name === '.' || name === '..')) refuseUnsafe();
    if (localNames && !segments.every((name) => isLocalName(name, platform))) refuseUnsafe();
  }

  private checkLinkText(text: string): void {
    const { localNames, platform } = this.rules;
    if (text === '' || text.length > MAX_PATH_LENGTH) refuseUnsafe();
    if (localNames && platform === 'win32' && text.includes('\\')) refuseUnsafe();
  }

  private find(path: string): Member | undefined {
    return this.members.get(this.keyOf(path));
  }

  /** The same for names that this machine's file system takes for one. */
  private keyOf(path: string): string {
    const { localNames, platform } = this.rules;
    if (localNames && platform === 'darwin') return path.normalize('NFD').toLowerCase();
    return localNames && platform === 'win32' ? path.toLowerCase() : path;
  }
}
