export default {
  add: 'KvPanel',
  search: 'Enter name or server address to search',
  empty: {
    title: 'Add your first KvPanel server',
    description: 'Monitor server health, resources, and network traffic, then open KvPanel directly.',
    feature1: 'Manage multiple KvPanel servers',
    feature2: 'View resource status in real time',
    feature3: 'Open KvPanel for quick administration',
  },
  body: {
    system: 'OS',
    load: 'Load',
    network: 'Network',
    mem: 'RAM',
    disk: 'Disk',
    open: 'Open KvPanel',
  },
  rebind: {
    action: 'Rebind IP',
    success: 'IP rebound successfully. Reconnecting…',
    failed: 'Could not rebind the IP. Please try again later.',
    trust: 'Trust new certificate',
  },
  console: {
    place: 'Panel page',
    closeError: "The console couldn't be closed. Try again.",
    unsaved: 'The page of “{name}” has unsaved changes, which would be lost. Close it?',
  },
  group: {
    placeholder: 'All groups',
    from: {
      label: {
        name: 'Name',
      },
    },
    del: {
      title: 'Delete group',
      text: 'All KvPanel links in this group will be removed with it. Continue?',
    },
  },
  popup: {
    addTit: 'Add KvPanel',
    editTit: 'Edit KvPanel',
    configurationSubtitle: 'Configure panel connection and installation',
    verify: {
      tit: 'Install KvPanel on {host}?',
      txt: "It installs by itself. How long that takes depends on the server's network.",
    },
    setup: {
      own: 'Already installed',
      ownerNode: 'Install it now',
    },
    install: {
      connection: 'Server connection and authentication',
      panel: 'KvPanel',
      xterm: 'Terminal server',
    },
    form: {
      label: {
        title: 'Name',
        secretKey: 'KvPanel Secret Key',
        xtermAdd: 'Also add to terminals',
        xtermAddHint: 'Enable to configure a terminal group and connection proxy for this server',
      },
      rules: {
        title: 'Name is required',
        secretKey: 'KvPanel Secret Key is required',
      },
      plo: {
        title: 'Enter KvPanel name',
        secretKey: 'Enter KvPanel secret key',
        url: 'Enter KvPanel URL',
      },
      tooltip: {
        secretKey: 'Sign in to KvPanel > Settings > Panel Settings > Client Access',
      },
    },
    result: {
      tit: 'KvPanel Installation',
      txt: 'KvPanel installation completed! Please note the login information',
    },
    xtermModel: {
      tit: 'KvPanel Installation',
      failed: 'KvPanel was not installed. The output below tells why.',
      needsRoot: 'The installation needs the root user, or sudo without a password.',
      install: {
        txt: 'Closing this ends the installation. Continue?',
      },
    },
  },
  del: {
    tit: 'Delete KvPanel Link',
    text: 'It is removed from this list for good. The server keeps its panel.',
  },
};
