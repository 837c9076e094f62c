import { HostAuth, type HostFields, HostRoute, HostSystem, type SavedHost } from '../../../types/saved_host';

/**
 * One host while it is edited. Fields that the chosen login and route don't use keep their values and are
 * saved, too.
 */
export interface HostFormModel extends Required<HostFields> {
  /** Empty for a host outside the groups. */
  groupId: string;
}

/** The state with which a host's form opens. */
export interface HostDialog {
  showModel: boolean;
  tit: string;
  /** The saved host that is edited; empty for a new one. */
  id: string;
  host: HostFormModel;
  /** Says why the form has opened by itself. */
  notice?: string;
  /** What the server or the key has said, below the notice. */
  reason?: string;
}

export function newHostForm(groupId = ''): HostFormModel {
  return {
    name: '',
    host: '',
    port: 22,
    auType: HostAuth.password,
    user: '',
    pass: '',
    privateKey: '',
    passphrase: '',
    credentialId: '',
    proxyType: HostRoute.direct,
    proxyId: '',
    jumpId: '',
    groupId,
    mapDrive: 0,
    videoAudio: 0,
    osType: HostSystem.linux,
    iconName: 'server',
    remark: '',
    homeDir: '',
  };
}

/** Gives all fields of a record, since a change of one field sends all of them back. */
export function hostFormOf(host: SavedHost): HostFormModel {
  return {
    ...newHostForm(),
    ...host,
    iconName: host.iconName || 'server',
    // A record holds "/" when nobody has chosen a directory.
    homeDir: host.homeDir === '/' ? '' : host.homeDir,
    credentialId: named(host.credentialId),
    proxyId: named(host.proxyId),
    jumpId: named(host.jumpId),
    groupId: host.group?.id ?? '',
  };
}

/** A saved host refers to no record by an empty id or by "0". */
const named = (id: string) => (id === '0' ? '' : id);
