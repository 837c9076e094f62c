import { sendToPage } from '../common/common';
import { tellFailure } from '../common/errors';
import { siteSettings } from '../rules/site_settings';
import type { Shell } from '../shell/types';
import { ADDRESS_SCHEME } from './address_scheme';

/** How long after opening the sign-in page its answer is taken without a question. */
const EXPECTED_FOR_MS = 10 * 60_000;
const SIGN_IN_PATH = '/login/authorize';

/**
 * Completes a cloud login with the code that the browser hands back. Any web page can send such an
 * address, with a stranger's code, and the saved credentials would then go to that stranger's
 * account; so a login that nobody has just started here needs the user's word.
 */
export class CloudLogin {
  private expectedUntil = 0;

  constructor(private readonly shell: Shell) {
    shell.on('opened-external', (address) => {
      if (isSignInPage(address)) this.expectedUntil = performance.now() + EXPECTED_FOR_MS;
    });
  }

  async complete(address: string): Promise<void> {
    const code = loginCode(address);
    if (!code) return;
    try {
      if (performance.now() > this.expectedUntil && !(await this.isWanted())) return;
      const { cloudAccount } = await import('../class/cloud/account');
      await cloudAccount().login(code);
      this.expectedUntil = 0;
      sendToPage('cloud_login', { type: 'success', message: '登录成功' });
    } catch (error) {
      sendToPage('cloud_login', { type: 'error', message: tellFailure(error) });
    }
  }

  private isWanted(): Promise<boolean> {
    return this.shell.ask({
      title: '登录云账号',
      text: '浏览器要求本程序登录一个云账号，之后保存的主机和凭据会同步到该账号。如果不是您本人发起的登录，请取消。',
      yes: '登录',
      no: '取消',
    });
  }
}

function isSignInPage(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { origin, pathname } = new URL(address);
  return origin === new URL(siteSettings.userSite).origin && pathname === SIGN_IN_PATH;
}

function loginCode(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  return url.protocol === `${ADDRESS_SCHEME}:` ? url.searchParams.get('code') : null;
}
