import type {
  AuthenticationType,
  AuthHandlerMiddleware,
  KeyboardInteractiveAuthMethod,
  ParsedKey,
} from 'ssh2';
import type { Login } from './client';
import { readPrivateKey } from './private_key';

/**
 * Tries each way in that the login holds and the server takes, once. The password goes by one way only,
 * or a wrong one would count as two failed attempts. Tells of questions that nothing in the login answers.
 * Fails at once on a private key that cannot be used.
 */
export function loginMethods(login: Login, onQuestion: (text: string) => void): AuthHandlerMiddleware {
  const { username, password } = login;
  const keys = login.privateKey ? signers(readPrivateKey(login.privateKey, login.passphrase)) : [];
  let passwordLeft = Boolean(password);
  return (accepted: AuthenticationType[] | null, partial, next) => {
    // The first request only asks what the server takes.
    if (!accepted) return next('none');
    if (accepted.includes('publickey')) {
      const key = keys.shift();
      if (key) return next({ type: 'publickey', username, key });
    }
    if (password && passwordLeft) {
      passwordLeft = false;
      if (accepted.includes('password')) return next('password');
      if (accepted.includes('keyboard-interactive')) {
        return next(answerWith(username, password, onQuestion));
      }
    } else if (partial && accepted.includes('keyboard-interactive')) {
      return next(answerWith(username, '', onQuestion));
    }
    // The library takes false for "no more"; its types have forgotten that.
    next(false as never);
  };
}

/**
 * The library signs with SHA-256 where a server knows both, though that one may take only SHA-512. The name of
 * a key's type is also that of its signature, as far as the library is concerned.
 */
function signers(key: ParsedKey): ParsedKey[] {
  if (key.type !== 'ssh-rsa') return [key];
  const bySha512 = Object.create(key, {
    type: { value: 'rsa-sha2-512' },
    sign: { value: (data: Buffer) => key.sign(data, 'sha512') },
  });
  return [key, bySha512];
}

const ABOUT_PASSWORD = /passw|密码|口令/i;

/** Some servers ask for the password as a question. What else they may ask is left without an answer. */
function answerWith(
  username: string,
  password: string,
  onQuestion: (text: string) => void,
): KeyboardInteractiveAuthMethod {
  let asked = false;
  return {
    type: 'keyboard-interactive',
    username,
    prompt(_name, _instructions, _language, prompts, finish) {
      const answers = prompts.map(({ prompt, echo }) => {
        if (!asked && !echo && password) {
          asked = true;
          return password;
        }
        if (!ABOUT_PASSWORD.test(prompt)) onQuestion(prompt.trim());
        return '';
      });
      finish(answers);
    },
  };
}
