import type { FtpTreeNode } from './ftp_tree';

/** Deletes a connection, or a group with everything in it. */
export const removeNode = ({ id, type }: FtpTreeNode) =>
  type === 'group' ? window.ftpGroup.delete(id) : window.ftp.delete(id);
