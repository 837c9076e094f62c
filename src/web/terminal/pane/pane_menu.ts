import type { MenuItem } from '../../widgets/menu_items';
import type { SshTerminalSession } from '../session/session';

/** Sites that take the selected text at the end of their address. */
const QUERY_SITES: Partial<Record<string, string>> = {
  ChantGPT: 'https://chatgpt.com/?q=',
  Google: 'https://www.google.com/search?q=',
  Bing: 'https://www.bing.com/search?q=',
  baidu: 'https://www.baidu.com/s?wd=',
  GitHub: 'https://github.com/search?q=',
  Stackoverflow: 'https://stackoverflow.com/search?q=',
  Wikipedia: 'https://www.wikipedia.org/w/index.php?search=',
  DuckDuckGo: 'https://duckduckgo.com/?q=',
};

/** Sites where the person pastes it. */
const START_SITES: Partial<Record<string, string>> = {
  DeepSeek: 'https://chat.deepseek.com/',
  doubao: 'https://www.doubao.com/chat/',
  Grok: 'https://grok.com/',
  Gemini: 'https://gemini.google.com/app',
};

export interface SplitChoices {
  canSplitRight: boolean;
  canSplitDown: boolean;
  canClose: boolean;
}

/** While the server refuses the login nothing else makes sense. */
export const REFUSED_MENU: MenuItem[] = [
  { value: 'reconnection', labelKey: 'rightClick.reconnection', image: 'icon-reconnection.png' },
];

/** The menu of a terminal on a server. */
export function paneMenu({ canSplitRight, canSplitDown, canClose }: SplitChoices): MenuItem[] {
  return [
    {
      value: 'ai',
      labelKey: 'rightClick.ai',
      image: 'icon-ai.png',
      children: [
        { value: 'DeepSeek', labelKey: 'rightClick.aiList.DeepSeek', image: 'icon-deepseek.png' },
        { value: 'doubao', labelKey: 'rightClick.aiList.doubao', image: 'icon-doubao.png' },
        { value: 'ChantGPT', labelKey: 'rightClick.aiList.ChantGPT', image: 'icon-ChantGPT.png' },
        { value: 'Grok', labelKey: 'rightClick.aiList.Grok', image: 'icon-Grok.png' },
        { value: 'Gemini', label: 'Gemini', image: 'icon-gemini.png' },
      ],
    },
    {
      value: 'search',
      labelKey: 'rightClick.search',
      image: 'icon-search.png',
      children: [
        { value: 'Google', labelKey: 'rightClick.searchList.Google', image: 'icon-search.png' },
        { value: 'Bing', labelKey: 'rightClick.searchList.Bing', image: 'icon-bing.png' },
        { value: 'baidu', labelKey: 'rightClick.searchList.baidu', image: 'icon-baidu.png' },
        { value: 'GitHub', labelKey: 'rightClick.searchList.GitHub', image: 'icon-GitHub.png' },
        {
          value: 'Stackoverflow',
          labelKey: 'rightClick.searchList.Stackoverflow',
          image: 'icon-Stackoverflow.png',
        },
        { value: 'Wikipedia', labelKey: 'rightClick.searchList.Wikipedia', image: 'icon-Wikipedia.png' },
        { value: 'DuckDuckGo', labelKey: 'rightClick.searchList.DuckDuckGo', image: 'icon-DuckDuckGo.png' },
      ],
    },
    { type: 'divider' },
    { value: 'copy', labelKey: 'rightClick.copy', image: 'icon-copy.png' },
    { value: 'paste', labelKey: 'rightClick.paste', image: 'icon-paste.png' },
    { value: 'copy-paste', labelKey: 'rightClick.copyPaste', image: 'icon-copy-paste.png' },
    { value: 'clear', labelKey: 'rightClick.clear', image: 'icon-clear.png' },
    ...REFUSED_MENU,
    { value: 'break', labelKey: 'rightClick.break', image: 'icon-break.png' },
    { type: 'divider' },
    {
      value: 'split-row',
      labelKey: 'rightClick.splitRight',
      icon: 'icon-split-right',
      disabled: !canSplitRight,
    },
    {
      value: 'split-column',
      labelKey: 'rightClick.splitDown',
      icon: 'icon-split-down',
      disabled: !canSplitDown,
    },
    { value: 'close-pane', labelKey: 'rightClick.closePane', image: 'icon-close.png', disabled: !canClose },
  ];
}

/** Opens the site that a menu's value names, with the selected text; false when it names none. */
export function openSite(value: string, session: SshTerminalSession): boolean {
  const withQuery = QUERY_SITES[value];
  const start = START_SITES[value];
  if (withQuery) session.getSelection(withQuery);
  else if (start) void session.getSelectionVal(start);
  return Boolean(withQuery ?? start);
}
