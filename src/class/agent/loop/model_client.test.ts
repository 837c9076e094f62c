/*
 * Checks how `AdapterLLMClient` repeats failed requests, tells of long waits, stops, and limits
 * the size of an answer. A fake adapter fails in a given order and then answers, while a delay
 * passed to the client mostly records the waits instead of sitting them out. The tables thus fix
 * the exact waiting times, first for a service that has never answered and then for one that has.
 */
import { expect, test, vi } from 'vitest';
import type { AiAdapterRequest, AiAdapterResult } from '../../ai/protocols/adapter';
import { AiAdapterError, type AiAdapterErrorData } from '../../ai/protocols/adapter_error';
import { AdapterLLMClient } from './model_client';
import { abortableDelay } from './model_retry';

const call = { id: 'call-1', type: 'function', function: { name: 'inspect', arguments: '{}' } } as const;
const answer: AiAdapterResult = {
  ...{ id: '1', model: 'm', content: 'done', reasoning: '', role: 'assistant', finishReason: 'stop' },
  ...{ toolCalls: [call], raw: null },
  usage: { promptTokens: 1, completionTokens: 2, totalTokens: 3 },
};

/** A service that first fails in each of these ways, and then answers. */
function service(failures: Partial<AiAdapterErrorData>[]) {
  const requests: AiAdapterRequest[] = [];
  const streamChat = async (request: AiAdapterRequest) => {
    // `push` gives the new length, so the first request meets `failures[0]`. Past the end there is
    // no failure, and the answer comes.
    const failure = failures[requests.push(request) - 1];
    if (failure)
      throw new AiAdapterError({ status: 0, code: '', type: '', message: 'no', raw: null, ...failure });
    return answer;
  };
  return { requests, streamChat };
}

const limited = { status: 429, type: 'rate_limit_error', retryAfterMs: 3000 };
const cut = { code: 'incomplete_stream', type: 'network_error' };
const request = { model: 'm', messages: [] };

// Each row has the failures, the waits in milliseconds and whether an answer comes in the end. The
// waits after rate limits fit the larger of what the service asks and 1000, 2000, 4000, 8000: with
// 3000 asked, that gives 3000, 3000, 4000, 8000. In the mixed row the limit comes third, so it
// waits 4000, and the fourth failure is final.
test.each<[string, Partial<AiAdapterErrorData>[], number[], boolean]>([
  [
    'a rate limit as long as the service asks, four times',
    Array(4).fill(limited),
    [3000, 3000, 4000, 8000],
    true,
  ],
  ['no fifth time', Array(5).fill(limited), [3000, 3000, 4000, 8000], false],
  ['a minute at most', [{ status: 429, retryAfterMs: 90_000 }], [60_000], true],
  ['a rate limit within an answer', [{ code: 'RATE_LIMIT_EXCEEDED' }], [1000], true],
  ['a service that is overloaded', [{ status: 529 }, { status: 503 }], [250, 750], true],
  [
    'one that fails within its answer',
    [{ type: 'overloaded_error' }, { code: 'server_error', type: 'error' }],
    [250, 750],
    true,
  ],
  ['an answer that was cut, twice', [cut, cut, cut], [250, 750], false],
  [
    'a gateway that fails, then a limit: they count together',
    [{ status: 502 }, cut, limited, cut],
    [250, 750, 4000],
    false,
  ],
  ['nothing that stays wrong', [{ status: 401, type: 'config_error' }], [], false],
  ['nothing that was too long', [{ code: 'incomplete_response', type: 'provider_error' }], [], false],
  [
    'nor where that looks like an outage',
    [{ status: 500, providerMessage: 'context size exceeded' }],
    [],
    false,
  ],
])('waits for %s', async (_, failures, expected, succeeds) => {
  const waits: number[] = [];
  const { requests, streamChat } = service(failures);
  // Returns at once, so that the waits are recorded but no time passes.
  const client = new AdapterLLMClient({ streamChat }, {}, async (delayMs) => void waits.push(delayMs));
  const asked = client.complete(request);
  if (succeeds) {
    const toolCalls = [{ id: 'call-1', name: 'inspect', arguments: '{}' }];
    expect(await asked).toEqual({
      content: 'done',
      reasoning: '',
      raw: null,
      usage: answer.usage,
      toolCalls,
    });
  } else await expect(asked).rejects.toMatchObject({ data: failures.at(-1) });
  expect(waits).toEqual(expected);
  // Every wait is followed by exactly one more request, and a final failure by none.
  expect(requests).toHaveLength(expected.length + 1);
});

// Here the waits are in seconds. They double up to 60, and the 90 that a service asks for aren't
// cut to a minute as above. The long row stops after 1 + 2 + 4 + 8 + 16 + 32 + 8 × 60 = 543
// seconds, since another minute would make 603 and pass the ten minutes. An answer that keeps
// breaking off gets only four waits.
test.each<[string, Partial<AiAdapterErrorData>[], seconds: number[], succeeds: boolean]>([
  ['as long as the service says', [{ status: 503, retryAfterMs: 90_000 }, { status: 502 }], [90, 2], true],
  [
    'ten minutes in all',
    Array(20).fill({ type: 'network_error', code: 'econnrefused' }),
    [1, 2, 4, 8, 16, 32, ...Array(8).fill(60)],
    false,
  ],
  ['for no answer that breaks off each time', Array(9).fill(cut), [1, 2, 4, 8], false],
  ['for no key that was taken back', [{ status: 401 }], [], false],
])('a service that has answered before is waited for, %s', async (_, failures, seconds, succeeds) => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  const { streamChat } = service(failures);
  const waits: number[] = [];
  const client = new AdapterLLMClient({ streamChat }, {}, async (delayMs) => {
    waits.push(delayMs / 1000);
    // Moves the faked clock by the wait. Otherwise the client would see no time pass and the ten
    // minutes would never be used up.
    vi.advanceTimersByTime(delayMs);
  });
  const told: string[] = [];
  // This alone sets these cases apart from the table above: it stands for an earlier answer and
  // allows the longer waits.
  client.hasAnswered = true;
  client.onWaiting = (waiting) => told.push(waiting?.reason ?? 'over');
  const asked = client.complete(request);
  if (succeeds) await asked;
  else await expect(asked).rejects.toThrow('no');
  vi.useRealTimers();
  expect(waits).toEqual(seconds);
  // Each wait is announced and then taken back, so two waits give outage, over, outage, over.
  // Where nothing is waited for, nothing is told.
  expect(told).toEqual(seconds.flatMap(() => ['outage', 'over']));
});

test('a service that says nothing for long is told of, until it speaks', async () => {
  vi.useFakeTimers();
  const told: (string | undefined)[] = [];
  const client = new AdapterLLMClient({
    async streamChat(_, onEvent) {
      // The timers fire while the request is still open. 19 seconds of silence bring no notice,
      // the 21 after the first event bring one, and the next event takes it back.
      vi.advanceTimersByTime(19_000);
      onEvent({ type: 'reasoning_delta', reasoning: 'hm' });
      vi.advanceTimersByTime(21_000);
      onEvent({ type: 'delta', content: 'done' });
      return answer;
    },
  });
  client.onWaiting = (waiting) => told.push(waiting?.reason);
  await client.complete(request);
  vi.useRealTimers();
  expect(told).toEqual(['silence', undefined]);
});

test('a stop ends a wait, and what fails after it isn’t asked again', async () => {
  const stop = new AbortController();
  const { requests, streamChat } = service([limited]);
  const client = new AdapterLLMClient({ streamChat }, {}, (delayMs, signal) => {
    // The wait has to begin before the stop, since this is about ending one that is under way.
    const waiting = abortableDelay(delayMs, signal);
    stop.abort();
    return waiting;
  });
  await expect(client.complete(request, stop.signal)).rejects.toMatchObject({ name: 'AbortError' });
  expect(requests).toHaveLength(1);
  // The signal has already fired here. The rate limit would otherwise be repeated, but now comes
  // out as it is, not as an AbortError.
  const late = new AdapterLLMClient(service([limited]));
  await expect(late.complete(request, stop.signal)).rejects.toMatchObject({ data: limited });
});

test('the model may give what its window has room for', async () => {
  const messages = [
    { role: 'user', content: 'x'.repeat(400) },
    { role: 'assistant', content: '', reasoning: 'hm', toolCalls: [{ id: '1', name: 'a', arguments: '{}' }] },
    { role: 'tool', content: 'ok', toolCallId: '1' },
  ] as const;
  const { requests, streamChat } = service([]);
  const ask = async (contextWindow: number, maxOutputTokens: number) => {
    const client = new AdapterLLMClient({ streamChat }, { contextWindow, maxOutputTokens });
    // The clone gives each request messages of its own, and the cast lets the readonly constant
    // through.
    await client.complete({ model: 'm', messages: structuredClone(messages) as never });
    return requests.at(-1);
  };
  expect((await ask(200_000, 64_000))?.possibleOutputTokens).toBe(64_000);
  const room = (await ask(20_000, 64_000))?.possibleOutputTokens;
  // Of the window, 1000 tokens stay free and the messages take between 100 and 200, so the room
  // lies between 18,800 and 18,900.
  expect(room).toBeLessThan(20_000 - 1000 - 100);
  expect(room).toBeGreaterThan(20_000 - 1000 - 200);
  // Where the model's own limit isn't known, the result stays 0, even though the window would
  // allow a number.
  expect((await ask(20_000, 0))?.possibleOutputTokens).toBe(0);
  expect(requests[0]?.messages.slice(1)).toEqual([
    {
      role: 'assistant',
      content: '',
      reasoning_content: 'hm',
      tool_calls: [{ id: '1', type: 'function', function: { name: 'a', arguments: '{}' } }],
    },
    { role: 'tool', content: 'ok', tool_call_id: '1' },
  ]);
});
