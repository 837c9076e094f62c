/**
 * Takes out the secrets that are written literally in a text. Names, signs and quotes stay to the letter, so
 * that a change that a model makes to the text fits.
 */
const KEY_WORD =
  '(?:(?:api|private)[-_]?key|(?:auth|access|app|encryption|signing|master|nonce|logged_in)[-_]key|[-_]salt|password|(?<!no)passwd|passphrase|secret|token|(?<![a-z])(?:pass|pwd)(?![a-z]))';
/**
 * A name and its sign, as in `DB_PASSWORD:`, `['password'] =` and `"secretKey" =>`. Two signs in a row are a
 * comparison.
 */
const NAME = new RegExp(
  `${KEY_WORD}([\\w-]{0,64})(?:\\\\{0,7}["'])?\\]?([ \\t]*)(:=|=>|[:=])(?![:=~>])[ \\t]*`,
  'gi',
);
/** `PWD` is the name of a shell's folder, and `PASS:` is what tests say. */
const OTHER_NAME = /^P(?:WD|ASS[ \t]*:)/;
/**
 * What may follow a key word in a name. In `tokenizer` the word itself goes on, so that the name is about
 * something else.
 */
const SUFFIX = /^(?:s|[-_A-Z0-9].*)?$/;
/** Last words of names that only tell something about a secret, such as where it lies or how long it is. */
const ABOUT_IT = new Set(
  [
    'file path dir url uri name type id ref field column method policy length len size min max count limit ttl',
    'timeout lifetime expires expiry expiration algorithm authentication encryption store show preview start',
    'status state prefix class style',
  ].flatMap((line) => line.split(' ')),
);

const WORDS =
  /^(?:null|nil|none|undefined|true|false|yes|no|on|off|string|str|text|number|int|boolean|any|required|optional|new|await|function|async|bytes|bool|object|list|dict|array|key|value)$/i;
/** Values of `passwd:` in `nsswitch.conf`, which say where people are looked up. */
const LOOKUP = /^(?:files|compat|systemd|db|nis|nisplus|ldap|sss|winbind)$/;
/**
 * Variables as shells, templates and services write them, and values that somebody has masked. A hash begins
 * with a dollar, too, but is none.
 */
const VARIABLE =
  /^(?:\$(?:[{(]|[A-Za-z_]\w*(?![\w$]))|\{\{|<%|<[\w -]+>$|%\(\w+\)|%\w+%$|%s$|\*+$|!(?:vault|secret|env|ref|sub|getatt)\b)/i;
const PLACE = /^(?:(?:~|\.{1,2}|\/(?:etc|home|mnt|opt|root|run|srv|tmp|usr|var))\/|https?:\/\/)/;
/** Chinese words that people are shown, or a colour. */
const SHOWN = /^\D*[\u2e80-\uffff]\D*$|^#[\da-f]{3,8}$/i;
/**
 * A short number, with or without a unit, is a setting. Passwords of digits alone are longer than most of
 * these.
 */
const SETTING = /^\d{1,5}(?:\.\d+)?[a-z]{0,2}$/i;

const IDENTIFIER = /^[A-Za-z_]+$/;
const SEVERAL_WORDS = /[a-z][A-Z]|[a-z]_[a-z]/;
/**
 * What stands in code without quotes: a call, a part of something, or a name that speaks of a secret itself.
 */
const CODE =
  /^(?:[A-Za-z_][\w.]*[([]|(?:this|self|env|process|os|config|cfg|settings|options|opts|args|req|request|user|data|params|props|ctx)\.|(?:password|passwd|pass|pwd|salt|secret|token)$|[([{]|\/.*\/[a-z]*$|\w+<)/i;
/** Members of objects, as in `credential.pass` and `Keyword.Type`. */
const MEMBER = /^[A-Za-z_$]+(?:\??\.[A-Za-z_$]+)+$/;
const SECRET_MEMBER = /^[A-Z]|\.\w*(?:pass|passwd|password|secret|token|key)$/i;
const NAMES_SECRET =
  /^(?=.*(?:[a-z][A-Z]|_))[A-Za-z_]*(?:[Pp]ass|PASS|[Ss]ecret|SECRET|[Tt]oken|TOKEN|[Kk]ey|KEY)[A-Za-z_]*$/;

/**
 * A value without quotes. It ends at a blank, at a sign between values, at the next part of an address, or at
 * an escaped end of a line.
 */
const BARE = /(?:(?!&[\w.-]+=)[^\s,;"'`\\]|\\(?![nrtu"'\\]))+/y;
const QUOTE = /\\{0,7}["'`]/y;

/** A password in an address, as in `postgres://user:secret@host`. */
const ADDRESS_PASSWORD = /(:\/\/[^\s:@/?#"'\\]{0,256}:)([^\s@/?#"'\\]{1,256})(?=@)/g;

const NAMED = `[\\w.-]{0,64}${KEY_WORD}([\\w.-]{0,64})`;
const GAP = String.raw`\s{0,80}`;
/** Secrets without a sign between their name and value. The last two groups are a quote and the value. */
const WITHOUT_SIGN = [
  // Calls such as `define('DB_PASSWORD', '…')` and `setPassword("…")`.
  String.raw`\b(?:define|env|setenv|set|put)\(${GAP}["']${NAMED}["']${GAP},${GAP}(["'])([^"'\n]+)`,
  String.raw`\bset\w{0,32}${KEY_WORD}()\((["'])([^"'\n]+)`,
  // Settings of servers.
  String.raw`\b(?:(?:fastcgi|uwsgi|scgi)_param|proxy_set_header|setenv|env|set[ \t]+(?=\$))[ \t]*\$?${NAMED}[ \t]+(["']?)((?<=["'])[^"'\n]+|[^\s"';]+)`,
  String.raw`\b(?:requirepass|masterauth)()[ \t]+(["']?)([^\s"']+)`,
  // A pair, as in the files of containers: `name: DB_PASSWORD`, and its value beside it.
  String.raw`\b(?:name|key)["']?[ \t]*[:=][ \t]*["']?${NAMED}["']?${GAP},?${GAP}["']?value["']?[ \t]*[:=][ \t]*(["']?)((?<=["'])[^"'\n]+|[^\s"',}]+)`,
  // Passwords on the command lines of programs.
  String.raw`\b(?:mysql|mariadb)\w{0,16}\b[^\n|;]{0,200}?[ \t]-p()(["']?)([^\s"']+)`,
  String.raw`\bsshpass[ \t]+-p()[ \t]*(["']?)([^\s"']+)`,
  String.raw`\bcurl\b[^\n|;]{0,200}?[ \t](?:-u|--user)[ \t]*["']?[^\s:"']{1,64}:()(["']?)([^\s"']+)`,
  String.raw`<${NAMED}>()([^<>\n]+)(?=<\/)`,
  String.raw`\b(?:identified by|password)()[ \t]+(')([^'\n]+)`,
].map((pattern) => new RegExp(pattern, 'gi'));

export function redactLiteralSecrets(text: string, mark: string): string {
  const addressed = text.replace(ADDRESS_PASSWORD, (all, before: string, secret: string) =>
    VARIABLE.test(secret) ? all : before + mark,
  );
  const assigned = new AssignedSecrets(addressed, mark).redact();
  return WITHOUT_SIGN.reduce(
    (left, pattern) =>
      left.replace(pattern, (all: string, suffix: string, _quote: string, value: string) => {
        const isSecret = SUFFIX.test(suffix) && !ABOUT_IT.has(lastWord(suffix)) && isLiteral(value);
        return isSecret ? all.slice(0, -value.length) + mark : all;
      }),
    assigned,
  );
}

class AssignedSecrets {
  private lineEnd = -1;

  constructor(
    private readonly text: string,
    private readonly mark: string,
  ) {}

  redact(): string {
    const { text, mark } = this;
    let redacted = '';
    let kept = 0;
    NAME.lastIndex = 0;
    for (let found = NAME.exec(text); found; found = NAME.exec(text)) {
      const value = this.findSecret(found);
      if (!value) continue;
      redacted += text.slice(kept, value.start) + mark;
      kept = value.end;
      NAME.lastIndex = value.end;
    }
    return redacted + text.slice(kept);
  }

  private findSecret(found: RegExpExecArray): { start: number; end: number } | undefined {
    const { text } = this;
    const [name, suffix = '', gap = '', sign = ''] = found;
    if (!SUFFIX.test(suffix) || ABOUT_IT.has(lastWord(suffix))) return undefined;
    if (OTHER_NAME.test(name) && !/[-_]/.test(text[found.index - 1] ?? '')) return undefined;
    const from = found.index + name.length;
    if (text.startsWith(this.mark, from)) return undefined;
    QUOTE.lastIndex = from;
    const quote = QUOTE.exec(text)?.[0];
    if (quote) {
      const start = from + quote.length;
      const end = this.endOfQuoted(start, quote);
      return isLiteral(text.slice(start, end)) ? { start, end } : undefined;
    }
    // A plural names several things, and `=>` stands before what a function makes of its argument.
    if (suffix === 's' || sign === '=>') return undefined;
    // A colon with a blank before it and none behind belongs to the word that follows.
    if (gap !== '' && sign === ':' && !/\s$/.test(name)) return undefined;
    BARE.lastIndex = from;
    // When a shell assigns a value, that is always literal.
    const isOfShell = sign === '=' && gap === '' && name === name.toUpperCase();
    const bare = BARE.exec(text)?.[0] ?? '';
    const value = isOfShell ? bare : bare.replace(/[)\]}>:]{1,8}$/, '');
    const end = from + value.length;
    if (!isLiteral(bare) || !isLiteral(value) || (/^passwd:/i.test(name) && LOOKUP.test(value)))
      return undefined;
    if (isOfShell) return { start: from, end };
    const isStatement = sign === ':=' || (sign === '=' && gap !== '' && text[end] === ';');
    const isCode = this.isCode(value, end, isStatement) || this.isInWords(found, value, end);
    return isCode ? undefined : { start: from, end };
  }

  private isCode(value: string, end: number, isStatement: boolean): boolean {
    const next = this.text[end] ?? '';
    const isArgument = SEVERAL_WORDS.test(value) && /[,)]/.test(next);
    const isVariable = IDENTIFIER.test(value) && (isStatement || isArgument);
    const isMember = MEMBER.test(value) && (SECRET_MEMBER.test(value) || /[,;)}]/.test(next));
    // Such a value stands before a quote, as in `b''` or the next attribute of an element.
    const isBeforeQuote = /^(?:[a-z]|[\w:.-]+=)$/i.test(value) && /["'`]/.test(next);
    return isVariable || isMember || isBeforeQuote || CODE.test(value) || NAMES_SECRET.test(value);
  }

  /**
   * Whether the name is part of a sentence, as in "The first pass: all files" and "password: The one that was
   * chosen".
   */
  private isInWords({ index, 2: gap, 3: sign }: RegExpExecArray, value: string, end: number): boolean {
    const { text } = this;
    const isWithin = sign === ':' && /[a-z][ \t]$/i.test(text.slice(Math.max(0, index - 2), index));
    const isArticle = (sign === ':' || gap !== '') && /^(?:an?|the|your|this|it)$/i.test(value);
    const goesOn = /^[ \t]+[a-z(]/i.test(text.slice(end, end + 2));
    return goesOn && (isArticle || (isWithin && /^[a-z']+$/i.test(value)));
  }

  /** The end of a quoted value. When the closing quote is missing, that is the end of the line. */
  private endOfQuoted(start: number, quote: string): number {
    const { text } = this;
    if (this.lineEnd < start) {
      const next = text.indexOf('\n', start);
      this.lineEnd = next < 0 ? text.length : next;
    }
    let end = text.indexOf(quote, start);
    while (end > start && text[end - 1] === '\\') end = text.indexOf(quote, end + 1);
    return end < 0 || end > this.lineEnd ? this.lineEnd : end;
  }
}

const lastWord = (name: string) => /(?:[A-Z]?[a-z]+|[A-Z]+)$/.exec(name)?.[0].toLowerCase() ?? '';

const isLiteral = (value: string): boolean =>
  value !== '' && ![VARIABLE, WORDS, SETTING, PLACE, SHOWN].some((other) => other.test(value));
