/** Saved hosts, their groups and shared logins as the page sees them, with readable secrets. */

export const HostAuth = { password: 0, privateKey: 1, credential: 2 } as const;
export const HostRoute = { direct: 0, proxy: 1, jumpHost: 2 } as const;
export const HostSystem = { linux: 0, windows: 1 } as const;

/** Hosts can be imported from this program's own file or from an OpenSSH client configuration. */
export const ImportType = { STANDARD: 0, SSH_CONFIG: 1 } as const;

/**
 * Fields that are read only for a connection or a form. In a list, thousands of hosts would each have to be
 * deciphered.
 */
interface HostSecrets {
  pass: string;
  privateKey: string;
  passphrase: string;
}

/** The data from which a connection to a host is made. A reference to no record is "0" or empty. */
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
  /** For Windows hosts: 1 shares the local drives. */
  mapDrive: number;
  /** For Windows hosts: 1 transmits audio and video. */
  videoAudio: number;
  /** "server", or the name of an icon in the catalogue of providers and distributions. */
  iconName: string;
  remark: string;
  /** The directory in which the host's files open. */
  homeDir: string;
}

interface SavedRecord {
  id: string;
  createdTime: string;
  updatedTime: string;
}

export interface HostGroup extends SavedRecord {
  name: string;
  /** The position among the groups of the same parent, from 1. */
  sort: number;
}

export interface SavedHost extends SavedRecord, HostAccess, HostDetails {
  /** The position within the group, from 1. */
  sort: number;
  group: HostGroup | null;
}

/** A host in the list of all hosts, without its secrets. */
export type ListedHost = Omit<SavedHost, keyof HostSecrets>;

/**
 * The fields that a form sends. For a missing field, a new host gets the default, and a saved one keeps its
 * value.
 */
export interface HostFields extends Partial<HostAccess & HostDetails> {
  name: string;
  host: string;
  port: number;
  osType: number;
  /** The group's id. Without one, the host is outside the groups. */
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
  /** Whether this is a password or a private key, with the values of `HostAuth`. */
  auType: number;
  user: string;
  pass: string;
  privateKey: string;
  passphrase: string;
}

export interface SavedCredential extends SavedRecord, CredentialFields {}
