/** What SFTP calls the outcomes and the ways to open a file: its library, which has them too, loads only to connect. */
export const STATUS_CODE = {
  EOF: 1,
  NO_SUCH_FILE: 2,
  PERMISSION_DENIED: 3,
  FAILURE: 4,
  BAD_MESSAGE: 5,
  OP_UNSUPPORTED: 8,
};
export const OPEN_MODE = { READ: 1, WRITE: 2, CREAT: 8, TRUNC: 16, EXCL: 32 };
