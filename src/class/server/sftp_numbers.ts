/**
 * The protocol's numbers for outcomes and for the ways to open a file. The SFTP library has them too, but is
 * loaded only to connect.
 */
export const STATUS_CODE = {
  EOF: 1,
  NO_SUCH_FILE: 2,
  PERMISSION_DENIED: 3,
  FAILURE: 4,
  BAD_MESSAGE: 5,
  OP_UNSUPPORTED: 8,
};
export const OPEN_MODE = { READ: 1, WRITE: 2, CREAT: 8, TRUNC: 16, EXCL: 32 };
