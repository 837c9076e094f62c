import { expect, test } from 'vitest';
import { normalizeAiError, parseDurationMs, parseRetryAfterMs, safeProviderUrl } from './provider_error';

test('the message is what the service has said, with secrets masked', () => {
  const unsupported = { error: { code: 400, message: 'effort is not supported' } };
  expect(
    normalizeAiError({
      ...{ status: 400, statusText: 'Bad Request', body: unsupported, headers: { 'cf-ray': 'trace-123' } },
      url: 'https://user:pass@gateway.example/v1/responses?api_key=abc&x=1',
    }),
  ).toEqual({
    ...{ status: 400, code: '400', type: 'unknown_error', raw: unsupported },
    providerMessage: 'effort is not supported',
    message: [
      '请求失败：HTTP 400 Bad Request',
      JSON.stringify(unsupported),
      'url: https://****:****@gateway.example/v1/responses?api_key=****&x=1',
      'request-id: trace-123',
    ].join('\n'),
  });
  const cases: [body: unknown, line: string, providerMessage: string][] = [
    [{ error: 'no' }, '{"error":"no"}', 'no'],
    [{ msg: 'no' }, '{"msg":"no"}', 'no'],
    ['{"error":{"message":"no"}}', '{"error":{"message":"no"}}', 'no'],
    ['upstream unavailable', 'upstream unavailable', 'upstream unavailable'],
    ['Authorization: Bearer abc.def, x', 'Authorization: Bearer ****, x', 'Authorization: Bearer ****, x'],
    [{ my_api_key: 'abc' }, '{"my_api_key":"****"}', ''],
    ['x'.repeat(10_000), 'x'.repeat(4096), 'x'.repeat(500)],
  ];
  for (const [body, line, providerMessage] of cases) {
    const message = `请求失败：HTTP 503\n${line}`;
    expect(normalizeAiError({ status: 503, body })).toMatchObject({ message, providerMessage });
  }
});

test('a request that reached nobody is named by its cause, ahead of the address', () => {
  const refused = { status: 0, code: 'econnrefused', type: 'network_error' };
  const cases: [failure: unknown, error: object][] = [
    [{ code: 'ECONNREFUSED' }, { ...refused, message: '无法连接服务商，请检查 API 地址' }],
    [
      { code: 'ECONNREFUSED', message: ' password=abc ' },
      { ...refused, message: '无法连接服务商，请检查 API 地址\npassword=****' },
    ],
    [
      { code: 'ECONNREFUSED', url: 'http://x/' },
      { ...refused, message: '无法连接服务商，请检查 API 地址\nurl: http://x/' },
    ],
    [{}, { code: '', type: 'unknown_error', message: 'AI 请求失败' }],
    [undefined, { code: '', type: 'unknown_error', message: 'AI 请求失败' }],
  ];
  for (const [failure, error] of cases) expect(normalizeAiError(failure)).toMatchObject(error);
  expect(safeProviderUrl(' no address, secret=abc ')).toBe('no address, secret=****');
});

test('the longest wait that a busy service asks for counts, up to a minute', () => {
  const details = { error: { details: [{ retryDelay: '1.5s' }, null] } };
  const cases: [headers: Record<string, string>, body: unknown, wait: number | undefined][] = [
    [{ 'retry-after': '3', 'x-ratelimit-reset-requests': '120ms' }, '', 3000],
    [{ 'retry-after-ms': '10.2' }, '', 11],
    [{}, details, 1500],
    [{ 'retry-after': '90' }, details, 90_000],
    [{ 'retry-after-ms': 'soon', 'retry-after': 'soon' }, '', undefined],
  ];
  for (const [headers, body, wait] of cases) {
    expect(normalizeAiError({ status: 429, headers, body }).retryAfterMs).toBe(wait);
    expect(normalizeAiError({ status: 500, headers, body })).not.toHaveProperty('retryAfterMs');
  }
  expect(['1m30s', '120ms', '1.5 S', '2', '1d', ''].map(parseDurationMs)).toEqual([
    90_000, 120, 1500, 0, 0, 0,
  ]);
  const inTenSeconds = parseRetryAfterMs(new Date(Date.now() + 10_000).toUTCString());
  expect(inTenSeconds).toBeGreaterThan(8000);
  expect(inTenSeconds).toBeLessThanOrEqual(10_000);
});
