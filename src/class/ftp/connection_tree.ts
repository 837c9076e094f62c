import { FtpConnection, FtpGroup, FtpSort } from '../../entity/ftp';
import type { SavedFtpConnection } from '../../types/saved_ftp';
import { SavedTree } from '../ordered_tree/saved_tree';

/** The saved FTP connections in their groups. */
export const ftpTree = new SavedTree<'ftp', SavedFtpConnection>({
  type: 'ftp',
  records: FtpConnection,
  groups: FtpGroup,
  positions: FtpSort,
  synced: { records: 'ftp_connection', groups: 'ftp_group' },
});
