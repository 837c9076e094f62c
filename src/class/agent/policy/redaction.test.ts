import { describe, expect, test } from 'vitest';
import { holdsRedactionMark, redactAgentText, redactPage, safeAgentJson } from './redaction';
import { redactStoredText, storedAgentJson } from './stored_redaction';

const KEY_LINES = 'MIIEpAIBAAKCAQEA\nwJ2r+/ab==';
const KEY_LINE = 'MIIEpAIBAAKCAQEA'.repeat(4);
const PRIVATE_KEY = `-----BEGIN RSA PRIVATE KEY-----\n${KEY_LINES}\n-----END RSA PRIVATE KEY-----`;

test.each([
  [`tls:\n${PRIVATE_KEY}\nport 22`, 'tls:\n[redacted-pem]\nport 22'],
  ['authorization: bearer  abc.DEF-1/2=, more', 'authorization: bearer  [redacted], more'],
  ['Password : hunter2, port 22', 'Password : [redacted], port 22'],
  ['DB_PASSWORD: hunter2', 'DB_PASSWORD: [redacted]'],
  ['DB_PASSWORD=x(9]!k;', 'DB_PASSWORD=[redacted];'],
  ['{"password": "hunter2 x", "port": 22}', '{"password": "[redacted]", "port": 22}'],
  ["'api_key' => 'k',", "'api_key' => '[redacted]',"],
  ['{\\"token\\":\\"abc\\",\\"b\\":1}', '{\\"token\\":\\"[redacted]\\",\\"b\\":1}'],
  ['a?token=abc&x=1 postgres://app:hunter2@db/a', 'a?token=[redacted]&x=1 postgres://app:[redacted]@db/a'],
  ['password_hash: $2b$10$abc', 'password_hash: [redacted]'],
  ["define('DB_PASSWORD', 'hunter2');", "define('DB_PASSWORD', '[redacted]');"],
  ["$cfg['db']['password'] = 'hunter2';", "$cfg['db']['password'] = '[redacted]';"],
  ['fastcgi_param DB_PASSWORD hunter2;', 'fastcgi_param DB_PASSWORD [redacted];'],
  ['SetEnv API_TOKEN "hunter 2"', 'SetEnv API_TOKEN "[redacted]"'],
  ['set $api_key hunter2; requirepass hunter2', 'set $api_key [redacted]; requirepass [redacted]'],
  ['user: a\n  pass: hunter2\nMYSQL_PWD=a1', 'user: a\n  pass: [redacted]\nMYSQL_PWD=[redacted]'],
  ['- name: DB_PASSWORD\n  value: hunter2', '- name: DB_PASSWORD\n  value: [redacted]'],
  ['{"name":"DB_PASSWORD","value":"a b"}', '{"name":"DB_PASSWORD","value":"[redacted]"}'],
  ['<password>hunter2</password>', '<password>[redacted]</password>'],
  [
    "IDENTIFIED BY 'hunter2'; Authorization 'Basic YTpiMTIz'",
    "IDENTIFIED BY '[redacted]'; Authorization 'Basic [redacted]'",
  ],
  [
    "define( 'AUTH_KEY', 'a;b c' ); NONCE_SALT=x1",
    "define( 'AUTH_KEY', '[redacted]' ); NONCE_SALT=[redacted]",
  ],
  ['0 3 * * * mysqldump -u a -phunter2 shop', '0 3 * * * mysqldump -u a -p[redacted] shop'],
  ['curl -s -u app:hunter2 http://a', 'curl -s -u app:[redacted] http://a'],
  [
    `GITHUB_PAT=ghp_${'Ab1'.repeat(12)}\nSTRIPE_KEY='sk_live_${'Ab1'.repeat(8)}' https://sk-proj-${'Ab1'.repeat(9)}@a`,
    "GITHUB_PAT=[redacted]\nSTRIPE_KEY='[redacted]' https://[redacted]@a",
  ],
  [
    `"a\\nxoxb-12345678901-abc1 AKIA${'A1'.repeat(8)}, eyJhbGciOiJ9.eyJzdWIiOiIx.a_b-c"`,
    '"a\\n[redacted] [redacted], [redacted]"',
  ],
  // What browsers and password managers export.
  [
    'name,url,username,password,note\r\na,https://a/,me,hunter2,\r\nb,https://b/,me,"hunt,er""2","two\r\n\r\nlines"\r\nc,d,e,hunter2,',
    'name,url,username,password,note\r\na,https://a/,me,[redacted],\r\nb,https://b/,me,"[redacted]","two\r\n\r\nlines"\r\nc,d,e,[redacted],',
  ],
  ['"账号";"密码"\n"me";"密码 2"\n\nme;too', '"账号";"密码"\n"me";"[redacted]"\n\nme;too'],
  ['$ mysql\nid\tpassword\n1\thunter2\nbye\n1\t2', '$ mysql\nid\tpassword\n1\t[redacted]\nbye\n1\t2'],
  ['/a/b.csv:1:id,password\n/a/b.csv:7:x,hunter2', '/a/b.csv:1:id,password\n/a/b.csv:7:x,[redacted]'],
  // Keys as `head`, `tail`, `sed` and a search leave them.
  [`a -----BEGIN RSA PRIVATE KEY-----\n${KEY_LINE}\n${KEY_LINE.slice(9)}`, 'a [redacted-pem]'],
  [`b.pem:-----BEGIN PRIVATE KEY-----\nc.pem`, 'b.pem:[redacted-pem]c.pem'],
  [`${KEY_LINE}\nab==\n-----END PRIVATE KEY-----\nport 22`, '[redacted-pem]\nport 22'],
  [`port 22\n${KEY_LINE}\n${KEY_LINE}\n`, 'port 22\n[redacted-pem]\n'],
  [`3:${KEY_LINE}\n4:${KEY_LINE}`, '[redacted-pem]\n'],
])('a text on its way to a model loses secrets, and nothing around them: %j', (text, redacted) => {
  expect(redactAgentText(text)).toBe(redacted);
  expect(redactAgentText(redacted)).toBe(redacted);
});

test('wherever a page begins, it shows no secret that the same text as a whole does not', () => {
  const text = `a: 1\nDB_PASSWORD='hunter2 hunter2'\nport 22\nKEY=ghp_${'Ab1'.repeat(12)}\nb: 2`;
  for (let at = 0; at <= text.length; at++) {
    const page = redactPage(text.slice(0, at), text.slice(at));
    expect([at, /unter2|Ab1/.test(page), page.endsWith(text.slice(Math.max(at, text.length - 5)))]).toEqual([
      ...[at, false, true],
    ]);
  }
  expect(redactPage('a: 1\n', 'b: 2')).toBe('b: 2');
  const table = 'url,password\na,hunter2\nb,"hunter2"\nc,';
  for (let at = 13; at <= table.length; at++)
    expect(redactPage(table.slice(0, at), table.slice(at))).toBe(
      table.slice(at).replace(/\w*2/g, '[redacted]'),
    );
});

test('what only speaks of secrets reaches the model as it is', () => {
  const text = [
    'passwd:         files systemd',
    'if (password == null || token !== other) {',
    '"max_tokens": 4096, "password": "", passwordLength = 12',
    'password = getPassword(user); token: string;',
    'const token = await login(a); db.password = config.password;',
    `password: \${DB_PASS} PASSWORD=$DB_PASS "$DB_PASS" token: {{ vault }}`,
    'connect(password=db_pass, user=x) login(password=newPassword)',
    'tokenizer: standard, secretName: my-tls, password_file=/run/secrets/x',
    'WWW-Authenticate: Bearer realm="shop"',
    `-----BEGIN CERTIFICATE-----\n${KEY_LINE}\n${KEY_LINE}\nMIIB\n-----END CERTIFICATE-----`,
    `${KEY_LINE}\nMIIB\n-----END CERTIFICATE-----`,
    'ab12'.repeat(16),
    'passwords: two, postgres://app:$PASS@db/a',
    "define('DB_PASSWORD', getenv('X')); $hidden = ['password', 'remember_token'];",
    'PASS: all_tests PWD=/data/x proxy_pass: http://app:3000 fastcgi_pass unix:/run/php.sock;',
    'fastcgi_param HTTPS on; set $token $http_x; SET PASSWORD FOR root; passing: 3',
    'mysql -u a -p shop; mysql -P 3306 -h db; key: value; curl -u "$USER:$PASS" x; cache_key=shop',
    '%wheel ALL=(ALL:ALL) NOPASSWD: ALL; first pass: all files; param token: Name of a file',
    "logIn(password: string): Promise<void> { return { token: key.token, pass: '密码', secrets: [1] } }",
    '<a accesskey="n"> <Field prop="pass" :label="x"> def f(pwd=None): password = b""',
    'npm_package_dependencies_es5_shim=1 .sk-fading-circle-dot12 hf_hub_download_2 ghp_ eyJhbGci sk-learn',
    'SELECT id,name,password\nFROM users WHERE id IN (1,2,3)\nname, password\na, b',
    'Basic authentication, Basic realm="shop", <td>password</td> - name: SECRET_FILE',
  ].join('\n');
  expect(redactAgentText(text)).toBe(text);
});

describe('a value on its way to a model', () => {
  test('loses every member whose name speaks of a secret, whatever it holds', () => {
    const value = {
      ok: true,
      access_token: { a: 1 },
      totalTokens: 5,
      'Set-Cookie': ['a'],
      privateKey: null,
      output: 'secret=x',
      missing: undefined,
    };
    expect(safeAgentJson(value)).toBe(
      '{"ok":true,"access_token":"[redacted]","totalTokens":5,"Set-Cookie":"[redacted]","privateKey":"[redacted]","output":"secret=[redacted]"}',
    );
  });

  test('is cut below its eighth level, also when it holds itself', () => {
    const nest = (levels: number): unknown => (levels ? { a: nest(levels - 1) } : 7);
    expect(safeAgentJson(nest(8))).toBe(JSON.stringify(nest(8)));
    expect(safeAgentJson(nest(9))).toContain('{"a":"[truncated]"}');
    const endless: unknown[] = [];
    endless.push(endless);
    expect(safeAgentJson(endless)).toBe('[[[[[[[[["[truncated]"]]]]]]]]]');
  });

  test('is valid JSON when it is too long, or has no JSON form', () => {
    const long = { text: 'a"'.repeat(1000) };
    const full = JSON.stringify(long);
    expect(JSON.parse(safeAgentJson(long, 1000))).toEqual({
      truncated: true,
      originalChars: full.length,
      content: full.slice(0, 1000),
    });
    expect(safeAgentJson(long, 0)).toBe(full);
    expect(safeAgentJson(1n)).toBe('{"error":"无法序列化 Agent 数据"}');
    expect(safeAgentJson(undefined)).toBe('{"error":"无法序列化 Agent 数据"}');
  });
});

test.each([
  ['DB_PASSWORD=hunter2 ./start', 'DB_PASSWORD=[redacted] ./start'],
  ['export SECRET_KEY_BASE="hunter2 hunter2" HOME=/', 'export SECRET_KEY_BASE=[redacted] HOME=/'],
  ["'password' => 'hunter2', 'port' => 1", "'password' => '[redacted]', 'port' => 1"],
  ['{"a":1,"password": "hunter2 \\" hunter2","b":', '{"a":1,"password": "[redacted]","b":'],
  ['log {\\"tokens\\":[\\"hunter2\\", \\"hunter2\\"]}', 'log {\\"tokens\\":\\"[redacted]\\"}'],
  [`-----BEGIN OPENSSH PRIVATE KEY-----\n${KEY_LINES}`, '[redacted-pem]'],
  [`tail:${KEY_LINES}\n-----END PRIVATE KEY-----\nport 22`, 'tail:[redacted-pem]\nport 22'],
  [
    'postgres://app:hunter2@db:5432/a http://b:80/?c=d@e',
    'postgres://app:[redacted]@db:5432/a http://b:80/?c=d@e',
  ],
  ['-H "Authorization: Basic YTpi" -v', '-H "Authorization: Basic [redacted]" -v'],
  ['两个 tokens: 12', '两个 tokens: 12'],
])('a text that is kept: %j', (text, redacted) => {
  expect(redactStoredText(text)).toBe(redacted);
  expect(redactStoredText(redacted)).toBe(redacted);
});

describe('JSON that is kept', () => {
  test('stays JSON, to the last digit, and holds no secret at any depth', () => {
    const inner = JSON.stringify({ command: 'cd /\npassword=hunter2', cookies: [{ a: ['hunter2'] }, '}'] });
    const text = `{ "id": 12345678901234567890,\n "inner": ${JSON.stringify(inner)}, "token" : {"a":"hunter2"} }`;
    const innerRedacted = '{"command":"cd /\\npassword=[redacted]","cookies":"[redacted]"}';
    expect(redactStoredText(text)).toBe(
      `{ "id": 12345678901234567890,\n "inner": ${JSON.stringify(innerRedacted)}, "token" : "[redacted]" }`,
    );
    expect(storedAgentJson({ arguments: inner })).toBe(JSON.stringify({ arguments: innerRedacted }));
  });

  test('keeps what a provider wants back whole, or not at all', () => {
    const deep = { a: { b: { c: { d: { e: { f: { g: { h: { i: 1 } } } } } } } } };
    const messages = [
      { content: 'a', providerState: deep },
      { content: 'b', providerState: { text: 'password=hunter2' } },
    ];
    expect(JSON.parse(storedAgentJson({ messages }, 0))).toEqual({
      messages: [{ content: 'a', providerState: deep }, { content: 'b' }],
    });
  });
});

// A pattern that looks at the rest of the text again for each match would take minutes here, not milliseconds.
test.each([
  '-----BEGIN PRIVATE KEY-----\n',
  '-----BEGIN ',
  'token ',
  'token_',
  'token=\\"token="token=\'',
  '"token":',
  'a+/=',
  '://a:',
  'authorization: a ',
  '\\',
  'define("token" ',
  'name: token\n',
  '<token ',
  'mysql ',
  'curl -u a',
  'env token',
  '-----BEGIN A-----\n',
  `${KEY_LINE}\n`,
  'ghp_',
  'sk-a-',
  'eyJ.',
  'id,token\n',
  'a,token\n"a""',
  'a,token\n,"',
])('no text takes long: %j', (part) => {
  const text = part.repeat(1_000_000 / part.length);
  redactAgentText(text);
  redactStoredText(text);
  redactStoredText(`${JSON.stringify([text])}`);
  redactStoredText(`${text} -----END PRIVATE KEY-----`);
});

test('a text from which a secret was taken is known by its marks', () => {
  expect(holdsRedactionMark(redactAgentText('curl -H "Authorization: Bearer abc1"'))).toBe(true);
  expect(holdsRedactionMark(redactAgentText(PRIVATE_KEY))).toBe(true);
  expect(holdsRedactionMark('[truncated] redacted')).toBe(false);
});
