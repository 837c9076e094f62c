import type { MenuItem } from '../widgets/menus/menu_items';

export type FileAction = 'create' | 'upload' | 'cut' | 'copy' | 'paste' | 'delete';

/** A part of the toolbar that moves into its "more" menu when there is no room. */
export type ToolbarPart = FileAction | 'view';

export const CREATE_MENU: MenuItem[] = [
  { value: 'newDirectory', labelKey: 'word.folder', image: 'dir.svg' },
  { value: 'newFile', labelKey: 'word.file', image: 'file.svg' },
];

export const UPLOAD_MENU: MenuItem[] = [
  { value: 'uploadDirectory', labelKey: 'word.folder', image: 'dir.svg' },
  { value: 'uploadFile', labelKey: 'word.files', image: 'file.svg' },
];

interface ToolbarState {
  /** The parts that have no room in the bar, so that the menu must offer them. */
  parts: ReadonlySet<ToolbarPart>;
  compact: boolean;
  extraItems: MenuItem[];
  deleteLabel: string;
  isList: boolean;
  viewDisabled: boolean;
  /** Whether choosing this would do nothing. */
  isIdle(value: string): boolean;
}

/** The menu with everything that has no room in the bar. In a compact bar, that is all. */
export function moreMenu(state: ToolbarState): MenuItem[] {
  const { parts, compact, isIdle } = state;
  const entries = (part: ToolbarPart, items: MenuItem[]): MenuItem[] =>
    parts.has(part) ? items.map((item) => ({ ...item, disabled: isIdle(item.value ?? '') })) : [];
  /** "File" and "folder" go into a submenu where the menu has much else. */
  const kinds = (part: 'create' | 'upload', items: MenuItem[]): MenuItem[] => {
    const children = entries(part, items);
    const image = part === 'create' ? 'icon-new.png' : 'icon-upload.png';
    const labelKey = part === 'create' ? 'fileToolbar.create' : 'word.upload';
    const disabled = children.every((item) => item.disabled);
    return compact && children.length > 0 ? [{ value: part, labelKey, image, disabled, children }] : children;
  };
  return [
    ...kinds('create', CREATE_MENU),
    ...(compact ? state.extraItems : []),
    ...kinds('upload', UPLOAD_MENU),
    ...entries('cut', [{ value: 'copyMove', labelKey: 'rightClick.copyMove', image: 'icon-move.png' }]),
    ...entries('copy', [{ value: 'copyFile', labelKey: 'word.copy', image: 'icon-copy.png' }]),
    ...entries('paste', [{ value: 'copyPaste', labelKey: 'word.paste', image: 'icon-paste.png' }]),
    ...entries('delete', [{ value: 'delete', label: state.deleteLabel, image: 'icon-del.png' }]),
    ...(compact ? viewItems(state) : []),
  ];
}

function viewItems({ isList, viewDisabled }: ToolbarState): MenuItem[] {
  return [
    { type: 'divider' },
    {
      value: 'listView',
      labelKey: 'word.list',
      icon: 'icon-list',
      disabled: viewDisabled || isList,
    },
    {
      value: 'gridView',
      labelKey: 'word.icons',
      icon: 'icon-box',
      disabled: viewDisabled || !isList,
    },
  ];
}
