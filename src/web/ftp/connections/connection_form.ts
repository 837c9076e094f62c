import {
  FtpAddresses,
  type FtpFields,
  FtpLogin,
  FtpRoute,
  FtpSecurity,
  type SavedFtpConnection,
} from '../../../types/saved_ftp';

/**
 * The fields of a connection while it is edited. Fields that the chosen login and route don't use keep their
 * values.
 */
export interface ConnectionFields extends Required<FtpFields> {
  /** The id of the connection's group; empty for none. */
  groupId: string;
  proxyId: string;
}

/** The props with which the form is opened. */
export interface ConnectionDialog {
  showModel: boolean;
  tit: string;
  /** The id of the saved connection that is edited; empty for a new one. */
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

/** All fields of a record, since saving sends all of them back even if only one has changed. */
export function fieldsOf(record: SavedFtpConnection): ConnectionFields {
  const { id: _id, createdTime: _created, updatedTime: _updated, ...fields } = record;
  return { ...fields, groupId: record.groupId ?? '', proxyId: record.proxyId ?? '' };
}
