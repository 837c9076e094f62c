import type { AuthenticationType, AuthHandlerMiddleware, KeyboardInteractiveAuthMethod } from 'ssh2';
import type { Login } from './client';
import { readPrivateKey } from './private_key';

/**
 * Tries each way in that the login holds and the server takes, once. The password goes by one way only,
 * or a wrong one would count as two failed attempts. Fails at once on a private key that cannot be used.
 */
export function loginMethods(login: Login): AuthHandlerMiddleware {
  const { username, password } = login;
  let key = login.privateKey && readPrivateKey(login.privateKey, login.passphrase);
  let passwordLeft = Boolean(password);
  return (accepted: AuthenticationType[] | null, _partial, next) => {
    // The first request only asks what the server takes.
    if (!accepted) return next('none');
    if (key && accepted.includes('publickey')) {
      next({ type: 'publickey', username, key });
      key = undefined;
      return;
    }
    if (password && passwordLeft) {
      passwordLeft = false;
      if (accepted.includes('password')) return next('password');
      if (accepted.includes('keyboard-interactive')) return next(answerWith(username, password));
    }
    // The library takes false for "no more"; its types have forgotten that.
    next(false as never);
  };
}

/** Some servers ask for the password as a question. What else they may ask is left without an answer. */
function answerWith(username: string, password: string): KeyboardInteractiveAuthMethod {
  let asked = false;
  return {
    type: 'keyboard-interactive',
    username,
    prompt(_name, _instructions, _language, prompts, finish) {
      const answers = prompts.map(({ echo }) => {
        if (asked || echo) return '';
        asked = true;
        return password;
      });
      finish(answers);
    },
  };
}
