/**
 * Supplies the texts for FTP: the hints while nothing is open, the connection form and its
 * advanced options. The secureList texts follow the usual kinds of FTP encryption: none, explicit,
 * where a plain connection is upgraded on request, and implicit, where it is encrypted from the
 * start. Keys are case-sensitive, and Keepalives is the only one here with a capital that isn't an
 * abbreviation. The question in pasteElsewhere is needed because a move there acts on the files
 * that have the same paths on the current server, not on those that were cut.
 */
export default {
  empty: {
    title: 'Start managing remote files',
    description: 'Add an FTP server to browse, transfer, and organize remote files in one place.',
    choose: 'Open one of your servers from the list to browse, upload and download files.',
    feature1: 'Manage multiple FTP servers together',
    feature2: 'Import existing connection settings',
    feature3: 'Reconnect to frequently used servers',
  },
  workspaceEmpty: {
    title: 'Start file management',
    description: 'Open the file manager to get started.',
    action: 'File manager',
    actionDescription: 'Browse, upload, download, and organize remote files',
  },
  side: {
    importTit: 'Imported',
  },
  ftpModel: {
    connectionSubtitle: 'Configure FTP connection details',
    config: 'Advanced options',
    label: {
      secure: 'Encryption',
      anonymous: 'User type',
      anonymousList: {
        convention: 'Regular',
        anonymity: 'Anonymous',
      },
    },
    pla: {
      name: 'Name or description',
      secure: 'Encryption',
    },
    configModel: {
      timeout: 'Timeout',
      unit: 's',
      open: 'On',
      close: 'Off',
      keepAliveInterval: 'Keep-alive interval',
      ipProtocol: 'IP version',
      Keepalives: 'Keep-alive',
      ipProtocolList: {
        IPv4: 'IPv4',
        IPv6: 'IPv6',
      },
    },
    secureList: {
      val1: 'None',
      val2: 'Explicit',
      val3: 'Implicit',
    },
  },
  content: {
    pasteElsewhere:
      'These files were cut on another server or login. Move the files with the same paths on this one?',
    connectErr: 'The FTP connection failed',
  },
};
