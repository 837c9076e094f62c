import {
  FtpAddresses,
  type FtpFields,
  FtpLogin,
  FtpRoute,
  FtpSecurity,
  type SavedFtpConnection,
} from '../../../types/saved_ftp';

/** One connection while it is edited. What the chosen login and route don't use keeps its value. */
export interface ConnectionFields extends Required<FtpFields> {
  /** Empty for a connection outside the groups. */
  groupId: string;
  proxyId: string;
}

/** What the form is opened with. */
export interface ConnectionDialog {
  showModel: boolean;
  tit: string;
  /** The saved connection that is edited; empty for a new one. */
  id: string;
  values: ConnectionFields;
}

export function newConnection(groupId = ''): ConnectionFields {
  return {
    name: '',
    host: '',
    port: 21,
    anonymous: FtpLogin.user,
    user: '',
    pass: '',
    secure: FtpSecurity.plain,
    timeout: 15,
    keepAlive: 0,
    keepAliveInterval: 15,
    ipProtocol: FtpAddresses.any,
    groupId,
    proxyType: FtpRoute.direct,
    proxyId: '',
    remark: '',
  };
}

/** The whole record, since a change of one field sends all of them back. */
export function fieldsOf(record: SavedFtpConnection): ConnectionFields {
  const { id: _id, createdTime: _created, updatedTime: _updated, ...fields } = record;
  return { ...fields, groupId: record.groupId ?? '', proxyId: record.proxyId ?? '' };
}
