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

/** Passes on what only a person can answer. */
export type AskPerson = (questions: LoginQuestions, answer: (answers: string[]) => void) => void;

/** A code is mistyped or runs out more easily than a password, and a server allows some attempts. */
const ATTEMPTS_OF_PERSON = 3;

/** Of one form. Real servers ask two or three; the window would stand still over thousands of fields. */
const MOST_QUESTIONS = 30;

/**
 * Tries each way in that the login holds and the server takes, once. The password goes by one way only,
 * or a wrong one would count as two failed attempts. Questions come first: a server that wants a code beside the
 * password refuses the password alone. Fails at once on a private key that cannot be used.
 */
export function loginMethods(
  login: Login,
  askPerson: AskPerson,
  /** Nothing is left to try, and whatever of the login itself was offered has been accepted. */
  answersRefused: () => void = () => {},
): AuthHandlerMiddleware {
  const { username, password } = login;
  const keys = login.privateKey ? signers(readPrivateKey(login.privateKey, login.passphrase)) : [];
  let passwordLeft = Boolean(password);
  let questionsLeft = true;
  let timesAsked = 0;
  /** The key is right, and the server wants something else besides. */
  let wantsMore = false;
  /** A key or a password may be wrong. */
  let isInDoubt = false;

  /** The password answers once. */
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
    // Whoever logs in with a key has saved no password that could be corrected.
    if (wantsMore && !password && accepted.includes('password') && timesAsked < ATTEMPTS_OF_PERSON) {
      const questions = [{ text: say('PASSWORD_TOO'), isHidden: true }];
      return askPerson({ texts: [], questions, isRepeated: timesAsked > 0 }, ([given = '']) => {
        timesAsked += 1;
        isInDoubt = true;
        next({ type: 'password', username, password: given });
      });
    }
    if (timesAsked > 0 && !isInDoubt) answersRefused();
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

/** As servers ask for it in the languages that they are set to. */
const PASSWORD =
  /passw|mot de passe|contraseña|senha|wachtwoord|lösenord|hasło|парол|パスワード|비밀번호|암호|密码|密碼|口令/i;
/** Such as "One-time password" and "New password". */
const OTHER_PASSWORD = /one.?time|\botp\b|oath|token|\bnew\b|动态|動態|一次性|新/i;

function asksForPassword(question: string): boolean {
  return PASSWORD.test(question) && !OTHER_PASSWORD.test(question);
}
