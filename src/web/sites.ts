import { siteSettings } from '../rules/site_settings';

/** The origin of a site's address, which must be HTTPS and nothing but a root. */
export function requireHttpsRootOrigin(name: string, value: string): string {
  if (!URL.canParse(value)) throw new Error(`${name} 必须是有效的 HTTPS 根地址`);
  const url = new URL(value);
  const isRoot = url.pathname === '/' && url.search === '' && url.hash === '';
  if (url.protocol !== 'https:' || url.username || url.password || !isRoot) {
    throw new Error(`${name} 必须是无凭据、无路径的 HTTPS 根地址`);
  }
  return url.origin;
}

// These run when the page starts, so that a wrong address is noticed at once and not by a click weeks later.
requireHttpsRootOrigin('officialSite', siteSettings.officialSite);
const userSite = requireHttpsRootOrigin('userSite', siteSettings.userSite);

/** The address of a page on the site where people manage their account. */
export function userSiteUrl(path: string): string {
  if (!path.startsWith('/') || path.startsWith('//')) {
    throw new Error('KV 用户后台路径必须是以单个斜杠开头的站内路径');
  }
  // A backslash counts as a slash here, so "/\host" would lead to another site.
  const url = new URL(path, `${userSite}/`);
  if (url.origin !== userSite) throw new Error('KV 用户后台路径不能跳转到其他站点');
  return url.href;
}
