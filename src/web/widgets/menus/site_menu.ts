import type { MenuItem } from './menu_items';

interface Site extends MenuItem {
  value: string;
  /**
   * If the address ends in "=", the selected text is added to it. On other sites, the person has to paste it.
   */
  address: string;
}

const AI_SITES: Site[] = [
  {
    value: 'DeepSeek',
    labelKey: 'setting.aiAgent.values.providerNames.deepseek',
    image: 'icon-deepseek.png',
    address: 'https://chat.deepseek.com/',
  },
  {
    value: 'doubao',
    labelKey: 'rightClick.aiList.doubao',
    image: 'icon-doubao.png',
    address: 'https://www.doubao.com/',
  },
  {
    value: 'ChantGPT',
    labelKey: 'rightClick.aiList.ChantGPT',
    image: 'icon-ChantGPT.png',
    address: 'https://chatgpt.com/?prompt=',
  },
  {
    value: 'Grok',
    labelKey: 'rightClick.aiList.Grok',
    image: 'icon-Grok.png',
    address: 'https://grok.com/',
  },
  {
    value: 'Gemini',
    label: 'Gemini',
    image: 'icon-gemini.png',
    address: 'https://gemini.google.com/app',
  },
];

const SEARCH_SITES: Site[] = [
  {
    value: 'Google',
    labelKey: 'rightClick.searchList.Google',
    image: 'icon-search.png',
    address: 'https://www.google.com/search?q=',
  },
  {
    value: 'Bing',
    labelKey: 'rightClick.searchList.Bing',
    image: 'icon-bing.png',
    address: 'https://www.bing.com/search?q=',
  },
  {
    value: 'baidu',
    labelKey: 'rightClick.searchList.baidu',
    image: 'icon-baidu.png',
    address: 'https://www.baidu.com/s?wd=',
  },
  {
    value: 'GitHub',
    labelKey: 'rightClick.searchList.GitHub',
    image: 'icon-GitHub.png',
    address: 'https://github.com/search?q=',
  },
  {
    value: 'Stackoverflow',
    labelKey: 'rightClick.searchList.Stackoverflow',
    image: 'icon-Stackoverflow.png',
    address: 'https://stackoverflow.com/search?q=',
  },
  {
    value: 'Wikipedia',
    labelKey: 'rightClick.searchList.Wikipedia',
    image: 'icon-Wikipedia.png',
    address: 'https://zh.wikipedia.org/wiki/Special:Search?go=Go&search=',
  },
  {
    value: 'DuckDuckGo',
    labelKey: 'rightClick.searchList.DuckDuckGo',
    image: 'icon-DuckDuckGo.png',
    address: 'https://duckduckgo.com/?origin=funnel_home_google&t=h_&q=',
  },
];

/** Sites where the selected text can be asked about or looked up. */
export const SITE_MENU: MenuItem[] = [
  { value: 'ai', labelKey: 'rightClick.ai', image: 'icon-ai.png', children: AI_SITES },
  { value: 'search', labelKey: 'rightClick.search', image: 'icon-search.png', children: SEARCH_SITES },
];

/**
 * The address of the site with this value in the menu, and whether the selected text is to be added to it.
 */
export function findSite(value: string): { address: string; takesText: boolean } | undefined {
  const address = [...AI_SITES, ...SEARCH_SITES].find((site) => site.value === value)?.address;
  return address === undefined ? undefined : { address, takesText: address.endsWith('=') };
}
