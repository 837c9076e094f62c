// One line weight on a grid of 24.

const page = (inside) =>
  `<path d="M6 2h8l5 5v13a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2zM14 2v5h5"/>${inside}`;

/** Names of drawings that menus and rows show, without their colour. */
export const lineIcons = {
  'icon-ai.png': '<path d="M11 4l2 6 6 2-6 2-2 6-2-6-6-2 6-2z"/><path d="M19 3v4M17 5h4"/>',
  'icon-search.png': '<circle cx="11" cy="11" r="7"/><path d="M16 16l5 5"/>',
  'icon-copy.png':
    '<rect x="9" y="9" width="12" height="12" rx="2"/><path d="M5 15a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h8a2 2 0 0 1 2 2"/>',
  'icon-paste.png':
    '<path d="M8 5H6a2 2 0 0 0-2 2v12a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2V7a2 2 0 0 0-2-2h-2"/><rect x="8" y="3" width="8" height="4" rx="1"/>',
  'icon-copy-paste.png':
    '<path d="M8 5H6a2 2 0 0 0-2 2v12a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2V7a2 2 0 0 0-2-2h-2"/><rect x="8" y="3" width="8" height="4" rx="1"/><path d="M8 14h8M13 11l3 3-3 3"/>',
  'icon-clear.png':
    '<path d="M9 20l-5-5a2 2 0 0 1 0-3l8-8a2 2 0 0 1 3 0l5 5a2 2 0 0 1 0 3l-8 8M8 8l8 8M7 20h14"/>',
  'icon-reconnection.png': '<path d="M20 12a8 8 0 1 1-3-6.2M20 3v5h-5"/>',
  'icon-break.png':
    '<path d="M10 6l2-2a5 5 0 0 1 8 8l-2 2M14 18l-2 2a5 5 0 0 1-8-8l2-2M8 3v2M3 8h2M16 21v-2M21 16h-2"/>',
  'icon-close.png': '<path d="M6 6l12 12M18 6L6 18"/>',
  'icon-close-all.png':
    '<rect x="3" y="8" width="13" height="13" rx="2"/><path d="M8 3h11a2 2 0 0 1 2 2v11M7 12l5 5M12 12l-5 5"/>',
  'icon-close-others.png':
    '<rect x="3" y="10" width="11" height="11" rx="2"/><path d="M15 3l6 6M21 3l-6 6"/>',
  'icon-edit.png': '<path d="M4 20l1-5L16 4a2 2 0 0 1 3 0l1 1a2 2 0 0 1 0 3L9 19zM14 6l4 4"/>',
  'icon-del.png': '<path d="M4 6h16M9 6V3h6v3M6 6l1 15h10l1-15M10 11v5M14 11v5"/>',
  'icon-remark.png':
    '<path d="M5 3h14a2 2 0 0 1 2 2v10l-6 6H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2zM21 15h-6v6M8 8h8M8 12h5"/>',
  'icon-clone.png':
    '<rect x="9" y="9" width="12" height="12" rx="2"/><path d="M5 15a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2h8a2 2 0 0 1 2 2M15 12v6M12 15h6"/>',
  'icon-group.png':
    '<rect x="9" y="3" width="6" height="5" rx="1"/><rect x="3" y="16" width="6" height="5" rx="1"/><rect x="15" y="16" width="6" height="5" rx="1"/><path d="M12 8v4M6 16v-4h12v4"/>',
  'icon-move.png':
    '<path d="M12 19H5a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2h4l2 3h8a2 2 0 0 1 2 2v3M13 16h8M18 13l3 3-3 3"/>',
  'icon-shift.png': '<path d="M4 8h16M16 4l4 4-4 4M20 16H4M8 12l-4 4 4 4"/>',
  'icon-path.png':
    '<path d="M7 20h7a4 4 0 0 0 0-8h-4a4 4 0 0 1 0-8h7"/><circle cx="4" cy="20" r="1"/><circle cx="20" cy="4" r="1"/>',
  'icon-download.png': '<path d="M12 3v12M7 10l5 5 5-5M4 17v2a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-2"/>',
  'icon-favorites.png':
    '<path d="M12 3l2.8 5.8 6.2.9-4.5 4.4 1.1 6.3L12 17.4l-5.6 3 1.1-6.3L3 9.7l6.2-.9z"/>',
  'icon-new.png': '<path d="M12 5v14M5 12h14"/>',
  'icon-upload.png': '<path d="M12 15V3M7 8l5-5 5 5M4 17v2a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-2"/>',
  'icon-hidden.png': '<path d="M2 12a11 11 0 0 1 20 0 11 11 0 0 1-20 0z"/><circle cx="12" cy="12" r="3"/>',
  'icon-permissions.png':
    '<rect x="4" y="11" width="16" height="10" rx="2"/><path d="M8 11V8a4 4 0 0 1 8 0v3M12 15v2"/>',
  'icon-checkAll.png': '<path d="M2 13l5 5L17 7M12 17l1 1L22 8"/>',
  'icon-checkbox.png': '<rect x="3" y="3" width="18" height="18" rx="3"/><path d="M8 12l3 3 5-6"/>',
  'icon-open.png':
    '<path d="M14 3h7v7M21 3l-9 9M10 5H5a2 2 0 0 0-2 2v12a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-5"/>',
  'icon-attr.png': '<circle cx="12" cy="12" r="9"/><path d="M12 11v6M12 7v0"/>',
  'icon-save.png':
    '<path d="M5 3h11l5 5v11a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2zM8 3v5h7M7 21v-7h10v7"/>',
  'icon-undo.png': '<path d="M8 4L3 9l5 5M3 9h12a6 6 0 0 1 0 12h-3"/>',
  'icon-redo.png': '<path d="M16 4l5 5-5 5M21 9H9a6 6 0 0 0 0 12h3"/>',
  'icon-connect.png': '<path d="M9 3v5M15 3v5M6 8h12v3a6 6 0 0 1-12 0zM12 17v4"/>',
  'icon-serve.png':
    '<rect x="3" y="4" width="18" height="7" rx="2"/><rect x="3" y="13" width="18" height="7" rx="2"/><path d="M7 7.5v0M7 16.5v0"/>',
  'icon-sftp.png':
    '<path d="M3 18V6a2 2 0 0 1 2-2h4l2 3h8a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2zM9 16v-5M7 13l2-2 2 2M15 11v5M13 14l2 2 2-2"/>',
  'icon-term.png': '<rect x="3" y="4" width="18" height="16" rx="2"/><path d="M7 9l3 3-3 3M13 15h4"/>',

  'icon-close.svg': '<circle cx="12" cy="12" r="9"/><path d="M9 9l6 6M15 9l-6 6"/>',
  'icon-close-all.svg':
    '<path d="M3 7V5a2 2 0 0 1 2-2h14a2 2 0 0 1 2 2v2M3 11h18v8a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2zM10 14l4 4M14 14l-4 4"/>',
  'icon-close-others.svg': '<path d="M3 19V5a2 2 0 0 1 2-2h5v18H5a2 2 0 0 1-2-2zM15 9l6 6M21 9l-6 6"/>',
  'icon-archive.svg':
    '<rect x="3" y="4" width="18" height="5" rx="1"/><path d="M5 9v9a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V9M10 13h4"/>',
  'icon-break.svg': '<circle cx="12" cy="12" r="9"/><rect x="9" y="9" width="6" height="6" rx="1"/>',

  'edit.svg': '<path d="M12 5H5a2 2 0 0 0-2 2v12a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-7M9 15l1-4 8-8 3 3-8 8z"/>',
  'del.png': '<path d="M4 7h16M9 7V4h6v3M6 7v12a2 2 0 0 0 2 2h8a2 2 0 0 0 2-2V7"/>',
  'copy.png': '<rect x="8" y="3" width="13" height="13" rx="2"/><path d="M4 8v11a2 2 0 0 0 2 2h11"/>',
  'open.png': '<path d="M5 19L19 5M9 5h10v10"/>',

  // Folders are a little filled, so that they stand out from the files below them.
  'dir.svg':
    '<path d="M3 18V6a2 2 0 0 1 2-2h4l2 3h8a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z" fill="#777783" fill-opacity="0.3"/>',
  'file.svg': page('<path d="M8 13h7M8 17h5"/>'),
  'image.svg':
    '<rect x="3" y="4" width="18" height="16" rx="2"/><circle cx="8.5" cy="9.5" r="1.5"/><path d="M4 18l5-5 3 3 4-4 5 5"/>',
  'package.svg': '<rect x="3" y="3" width="18" height="18" rx="2"/><path d="M12 3v2M12 8v2M12 13v4"/>',
  'link.svg': page('<path d="M8 18v-2a2 2 0 0 1 2-2h5M13 11.5l2.5 2.5-2.5 2.5"/>'),
  'unknown.svg': page('<path d="M9.5 12.5a2 2 0 1 1 3 1.8c-.7.4-1 .8-1 1.5M11.5 18.5v0"/>'),
  'linux-default.svg':
    '<rect x="3" y="4" width="18" height="7" rx="2"/><rect x="3" y="13" width="18" height="7" rx="2"/><path d="M7 7.5v0M7 16.5v0"/>',
  'ftp.svg':
    '<path d="M3 18V6a2 2 0 0 1 2-2h4l2 3h8a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2zM9 16v-5M7 13l2-2 2 2M15 11v5M13 14l2 2 2-2"/>',

  'own-active.svg': '<path d="M4 12l6 6L20 7"/>',
  'xterm-dir.png': '<path d="M3 18V6a2 2 0 0 1 2-2h4l2 3h8a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z"/>',
  'xterm-dir-arrows.png': '<path d="M6 9l6 6 6-6"/>',
};

/** Outside sites get a tile with their first letter: their own marks belong to them. */
export const letterTiles = {
  'icon-deepseek.png': ['D', '#5b74c9'],
  'icon-doubao.png': ['D', '#3f8f9e'],
  'icon-ChantGPT.png': ['C', '#3d8f70'],
  'icon-Grok.png': ['G', '#77778a'],
  'icon-gemini.png': ['G', '#7873e5'],
  'icon-bing.png': ['B', '#3f8f9e'],
  'icon-baidu.png': ['B', '#5b74c9'],
  'icon-GitHub.png': ['G', '#8a6fae'],
  'icon-Stackoverflow.png': ['S', '#b5743c'],
  'icon-Wikipedia.png': ['W', '#77778a'],
  'icon-DuckDuckGo.png': ['D', '#b86a4b'],
};

/** Glyphs in the colour of the text around them, by their class. */
export const glyphs = {
  'icon-terminal': lineIcons['icon-term.png'],
  'icon-list': '<path d="M8 6h13M8 12h13M8 18h13M3 6v0M3 12v0M3 18v0"/>',
  'icon-box':
    '<rect x="3" y="3" width="7" height="7" rx="1"/><rect x="14" y="3" width="7" height="7" rx="1"/><rect x="3" y="14" width="7" height="7" rx="1"/><rect x="14" y="14" width="7" height="7" rx="1"/>',
  'icon-paste': lineIcons['icon-paste.png'],
  'icon-server': lineIcons['icon-serve.png'],
  'icon-ftp': lineIcons['icon-sftp.png'],
  'icon-panel': '<path d="M5 19a9 9 0 1 1 14 0M12 14l4-5M12 14v0"/>',
  'icon-credential': '<circle cx="8" cy="16" r="5"/><path d="M12 12l9-9M17 7l3 3"/>',
  'icon-proxy':
    '<circle cx="5" cy="12" r="2"/><circle cx="19" cy="5" r="2"/><circle cx="19" cy="19" r="2"/><path d="M7 12h5M17 5h-2a3 3 0 0 0-3 3v8a3 3 0 0 0 3 3h2"/>',
  'icon-ai': lineIcons['icon-ai.png'],
  'icon-split-right': '<rect x="3" y="4" width="18" height="16" rx="2"/><path d="M12 4v16"/>',
  'icon-split-down': '<rect x="3" y="4" width="18" height="16" rx="2"/><path d="M3 12h18"/>',
  'icon-side-pane': '<rect x="3" y="4" width="18" height="16" rx="2"/><path d="M9 4v16"/>',
  'icon-group': lineIcons['icon-group.png'],
  'icon-remark': lineIcons['icon-remark.png'],
};
