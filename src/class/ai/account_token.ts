import { cloudAccount } from '../cloud/account';

export type AccountTokenResolver = (forceRefresh?: boolean) => Promise<string>;

/**
 * Gives what the account's own provider signs its requests with; empty when nobody is signed in. It is asked
 * before each request, and for a new one when the service has refused the last.
 */
export function createAccountTokenResolver(): AccountTokenResolver {
  let token = '';
  return async (forceRefresh = false) => {
    if (forceRefresh) token = await cloudAccount().renewedAccessToken();
    else if (!token) token = await cloudAccount().accessToken();
    return token;
  };
}
