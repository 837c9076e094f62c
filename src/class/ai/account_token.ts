import { cloudAccount } from '../cloud/account';

export type AccountTokenResolver = (forceRefresh?: boolean) => Promise<string>;

/**
 * Makes the function that gives the token for the account's own provider; empty if nobody is signed in. It is
 * called before each request, and asked for a new token if the service has refused the last one.
 */
export function createAccountTokenResolver(): AccountTokenResolver {
  let token = '';
  return async (forceRefresh = false) => {
    if (forceRefresh) token = await cloudAccount().renewedAccessToken();
    else if (!token) token = await cloudAccount().accessToken();
    return token;
  };
}
