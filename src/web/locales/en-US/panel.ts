/**
 * Supplies the texts for the list of server panels, for adding, editing and installing one, and
 * for its console page. Some keys say little about their text: setup.own means that the panel is
 * already installed, and setup.ownerNode that it is to be installed now. The two deletions differ
 * in reach: del.text is about one panel, which stays on its server, while group.del.text warns
 * that a group takes its panels off the list with it. The text in result ends with a colon because
 * the login follows it. Names in braces, such as {host} and {file}, are filled in by the caller
 * and have to stay as they are.
 */
export default {
  search: 'Search by name or address',
  empty: {
    title: 'Add your first KvPanel server',
    description: 'See how your servers are doing, and open KvPanel from here.',
    feature1: 'Manage multiple KvPanel servers',
    feature2: 'View resource status in real time',
    feature3: 'Open KvPanel for quick administration',
  },
  body: {
    system: 'OS',
    load: 'Load',
    open: 'Open KvPanel',
  },
  rebind: {
    action: 'Rebind IP',
    success: 'Rebound. Connecting again…',
    failed: 'Couldn’t rebind the IP. Try again later.',
    trust: 'Trust new certificate',
  },
  console: {
    place: 'Panel page',
    closeError: 'The console couldn’t be closed. Try again.',
    unsaved: 'The page of “{name}” has unsaved changes, which would be lost. Close it?',
    saved: '{file}: saved',
    notSaved: '{file}: not saved',
  },
  group: {
    placeholder: 'All groups',
    del: {
      text: 'Its panels are removed from the list with it.',
    },
  },
  popup: {
    addTit: 'Add KvPanel',
    editTit: 'Edit KvPanel',
    configurationSubtitle: 'Its connection, or where to install it',
    verify: {
      tit: 'Install KvPanel on {host}?',
      txt: 'It installs by itself. How long that takes depends on the server’s network.',
    },
    setup: {
      own: 'Already installed',
      ownerNode: 'Install it now',
    },
    install: {
      connection: 'Server connection and authentication',
      panel: 'KvPanel',
      xterm: 'Terminal server',
      title: 'Install KvPanel',
    },
    form: {
      label: {
        secretKey: 'KvPanel key',
        xtermAdd: 'Also add to terminals',
        xtermAddHint: 'Then choose its group and proxy',
      },
      rules: {
        secretKey: 'KvPanel key required',
      },
      plo: {
        title: 'KvPanel name',
        secretKey: 'Enter the KvPanel key',
        url: 'KvPanel address',
      },
      tooltip: {
        secretKey: 'In KvPanel: Settings > Panel Settings > Client Access',
      },
    },
    result: {
      txt: 'KvPanel is installed. Note its login:',
    },
    xtermModel: {
      failed: 'KvPanel wasn’t installed. The output below tells why.',
      needsRoot: 'The installation needs the root user, or sudo without a password.',
      install: {
        txt: 'Closing this ends the installation.',
        end: 'End installation',
      },
    },
  },
  del: {
    tit: 'Delete panel',
    text: 'It is removed from this list. The server keeps its panel.',
  },
};
