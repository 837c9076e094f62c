import type {
  AuthenticationType,
  AuthHandlerMiddleware,
  KeyboardInteractiveAuthMethod,
  ParsedKey,
} from 'ssh2';
import { say } from '../../common/say';
import { shortLine } from '../../common/short_line';
import type { LoginQuestions } from '../../types/trust';
import type { Login } from './client';
import { readPrivateKey } from './private_key';

/** Passes on the questions that only a person can answer. */
export type AskPerson = (questions: LoginQuestions, answer: (answers: string[]) => void) => void;

/**
 * A person may answer so many times: a code is mistyped or runs out more easily than a password, and a server
 * allows some attempts.
 */
const ATTEMPTS_OF_PERSON = 3;

/**
 * Questions in one form. Real servers ask two or three; the window would stand still over thousands of
 * fields.
 */
const MOST_QUESTIONS = 30;

/**
 * Offers what the login holds in each way that the server takes, once. The password goes by one way only, or
 * a wrong one would count as two failed attempts. Questions come first: a server that wants a code beside the
 * password refuses the password alone. Fails at once on a private key that cannot be used.
 */
export function loginMethods(
  login: Login,
  askPerson: AskPerson,
  /**
   * Called when nothing is left to try and the server has accepted the saved password or key, so only the
   * person's answers were wrong.
   */
  answersRefused: () => void = () => {},
): AuthHandlerMiddleware {
  const { username, password } = login;
  const keys = login.privateKey ? signers(readPrivateKey(login.privateKey, login.passphrase)) : [];
  let passwordLeft = Boolean(password);
  let questionsLeft = true;
  let timesAsked = 0;
  /** The key is right, and the server wants something else besides. */
  let wantsMore = false;
  /** The key or a password may be wrong. */
  let isInDoubt = false;

  /** The saved password answers one question, once. */
  function answerQuestions(): KeyboardInteractiveAuthMethod {
    let saved = password;
    questionsLeft = false;
    const isRepeated = timesAsked > 0;
    return {
      type: 'keyboard-interactive',
      username,
      prompt(name, instructions, _language, prompts, finish) {
        if (prompts.length > MOST_QUESTIONS) return finish([]);
        const answers = prompts.map(({ prompt, echo }) => {
          if (!saved || echo || !asksForPassword(prompt)) return undefined;
          const answer = saved;
          saved = '';
          passwordLeft = false;
          isInDoubt = true;
          return answer;
        });
        const open = prompts.filter((_, at) => answers[at] === undefined);
        if (open.length === 0) return finish(answers.map(String));
        isInDoubt ||= open.some(({ prompt }) => asksForPassword(prompt));
        const questions = open.map(({ prompt, echo }) => ({
          text: shortLine(prompt.trim()),
          isHidden: !echo,
        }));
        askPerson({ texts: [name, instructions], questions, isRepeated }, (given) => {
          timesAsked += 1;
          questionsLeft = timesAsked < ATTEMPTS_OF_PERSON;
          const left = [...given];
          finish(answers.map((answer) => answer ?? left.shift() ?? ''));
        });
      },
    };
  }

  return (accepted: AuthenticationType[] | null, partial, next) => {
    // The first request only asks what the server takes.
    if (!accepted) return next('none');
    if (partial) isInDoubt = false;
    if (accepted.includes('publickey')) {
      const key = keys.shift();
      if (key) {
        isInDoubt = true;
        return next({ type: 'publickey', username, key });
      }
    }
    if ((questionsLeft || partial) && accepted.includes('keyboard-interactive')) {
      return next(answerQuestions());
    }
    if (passwordLeft && accepted.includes('password')) {
      passwordLeft = false;
      isInDoubt = true;
      return next('password');
    }
    wantsMore ||= partial ?? false;
    // A login with a key has no saved password that could be corrected, so the person is asked for one.
    if (wantsMore && !password && accepted.includes('password') && timesAsked < ATTEMPTS_OF_PERSON) {
      const questions = [{ text: say('PASSWORD_TOO'), isHidden: true }];
      return askPerson({ texts: [], questions, isRepeated: timesAsked > 0 }, ([given = '']) => {
        timesAsked += 1;
        isInDoubt = true;
        next({ type: 'password', username, password: given });
      });
    }
    if (timesAsked > 0 && !isInDoubt) answersRefused();
    // The library takes false for "no more", which its types leave out.
    next(false as never);
  };
}

/**
 * The library signs with SHA-256 where a server knows both, though that server may take only SHA-512. So an
 * RSA key is offered a second time, under the name of the other signature: the library takes the name of a
 * key's type for that of its signature.
 */
function signers(key: ParsedKey): ParsedKey[] {
  if (key.type !== 'ssh-rsa') return [key];
  const bySha512 = Object.create(key, {
    type: { value: 'rsa-sha2-512' },
    sign: { value: (data: Buffer) => key.sign(data, 'sha512') },
  });
  return [key, bySha512];
}

/** The word for a password in the languages that servers ask in. */
const PASSWORD =
  /passw|mot de passe|contraseña|senha|wachtwoord|lösenord|hasło|парол|パスワード|비밀번호|암호|密码|密碼|口令/i;
/** Questions for another secret, such as "One-time password" and "New password". */
const OTHER_PASSWORD = /one.?time|\botp\b|oath|token|\bnew\b|动态|動態|一次性|新/i;

function asksForPassword(question: string): boolean {
  return PASSWORD.test(question) && !OTHER_PASSWORD.test(question);
}
