import { sendToPage } from '../common/common';
import { tellFailure } from '../common/tell_failure';

/** The browser opens addresses with this scheme to hand a finished cloud login back to the program. */
export const ADDRESS_SCHEME = 'kv';

/**
 * Handles an address with a code that signs in to a cloud account. Any web page can open such an address,
 * with somebody else's code, and the saved credentials would then be sent to that account. So the page always
 * asks, and shows whose account it is.
 */
export async function offerLogin(address: string): Promise<void> {
  const code = loginCode(address);
  if (!code) return;
  try {
    const { cloudAccount } = await import('../class/cloud/account');
    const user = await cloudAccount().lookUp(code);
    sendToPage('cloud_login', { type: 'offer', offer: { code, name: user.mail || user.phone || '' } });
  } catch (error) {
    sendToPage('cloud_login', { type: 'error', message: tellFailure(error) });
  }
}

function loginCode(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  return url.protocol === `${ADDRESS_SCHEME}:` ? url.searchParams.get('code') : null;
}
