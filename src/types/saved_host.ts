/** Saved hosts, their groups and the logins they share, as the page sees them: secrets are plain. */

export const HostAuth = { password: 0, privateKey: 1, credential: 2 } as const;
export const HostRoute = { direct: 0, proxy: 1, jumpHost: 2 } as const;
export const HostSystem = { linux: 0, windows: 1 } as const;

/** What hosts are imported from: our own file, or an OpenSSH client configuration. */
export const ImportType = { STANDARD: 0, SSH_CONFIG: 1 } as const;

/** What only whoever connects or edits reads: thousands of hosts have as many to decipher. */
interface HostSecrets {
  pass: string;
  privateKey: string;
  passphrase: string;
}

/** What a connection to a host is made from. A reference that names nothing holds "0" or the empty text. */
export interface HostAccess extends HostSecrets {
  host: string;
  port: number;
  /** One of `HostAuth`. */
  auType: number;
  user: string;
  credentialId: string;
  /** One of `HostRoute`. */
  proxyType: number;
  proxyId: string;
  jumpId: string;
}

interface HostDetails {
  name: string;
  /** One of `HostSystem`. */
  osType: number;
  /** Windows hosts: 1 maps the local drives. */
  mapDrive: number;
  /** Windows hosts: 1 carries audio and video. */
  videoAudio: number;
  /** "server", or a picture of the catalogue of providers and distributions. */
  iconName: string;
  remark: string;
  /** The folder that file views open first. */
  homeDir: string;
}

interface SavedRecord {
  id: string;
  createdTime: string;
  updatedTime: string;
}

export interface HostGroup extends SavedRecord {
  name: string;
  /** Counts from 1 among the groups of the same parent. */
  sort: number;
}

export interface SavedHost extends SavedRecord, HostAccess, HostDetails {
  /** Counts from 1 within the group. */
  sort: number;
  group: HostGroup | null;
}

/** A host as the list of all has it. */
export type ListedHost = Omit<SavedHost, keyof HostSecrets>;

/** What a form sends. A new host takes the usual value for whatever is missing, a saved one keeps its own. */
export interface HostFields extends Partial<HostAccess & HostDetails> {
  name: string;
  host: string;
  port: number;
  osType: number;
  /** The group's id; without one the host stands outside the groups. */
  groupId?: string | null;
}

export interface HostGroupNode<Hosts = ListedHost[]> extends HostGroup {
  parent: HostGroup | null;
  children: HostGroupNode<Hosts>[];
  terminals: Hosts;
}

export interface HostTree<Hosts = ListedHost[]> {
  groups: HostGroupNode<Hosts>[];
  ungroupedTerminals: Hosts;
}

export interface CredentialFields {
  name: string;
  /** A password or a private key, as in `HostAuth`. */
  auType: number;
  user: string;
  pass: string;
  privateKey: string;
  passphrase: string;
}

export interface SavedCredential extends SavedRecord, CredentialFields {}
