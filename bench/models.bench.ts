// A streamed answer of 1 MB in 20,000 events, in processor time, beside a bare script that reads the same stream
// and parses its lines. The service runs in a process of its own, which doesn't count.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { request } from 'undici';
import { AnthropicMessagesAdapter } from '../src/class/ai/protocols/anthropic_messages';
import { GeminiNativeAdapter } from '../src/class/ai/protocols/gemini_native';
import { OpenAiCompatibleAdapter } from '../src/class/ai/protocols/openai_compatible';
import { OpenAiResponsesAdapter } from '../src/class/ai/protocols/openai_responses';
import { openScriptedProvider } from '../test/peers/scripted_provider';
import { compare, median } from './report';

/**
 * Measures what four protocol adapters cost this process when they read a long stream. For pieces
 * of 1 and of 200 events, a service is started that repeats whatever sample the request carries,
 * so one service can play all four protocols. Each round reads the stream once through the adapter
 * and once through `readBare`, both under `processorTime`, which throws if events are missing. The
 * delay of the event loop is watched during the adapter's turn only.
 */
const ROUNDS = 15;
const EVENTS = 20_000;

const PROTOCOLS = [
  {
    Adapter: OpenAiCompatibleAdapter,
    event: { choices: [{ delta: { content: 'word' } }] },
    end: 'data: [DONE]',
  },
  {
    Adapter: OpenAiResponsesAdapter,
    event: { type: 'response.output_text.delta', delta: 'word' },
    end: 'data: [DONE]',
  },
  {
    Adapter: AnthropicMessagesAdapter,
    event: { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'word' } },
    end: 'data: {"type":"message_stop"}',
  },
  {
    Adapter: GeminiNativeAdapter,
    event: { candidates: [{ content: { parts: [{ text: 'word' }] } }] },
    end: 'data: {"candidates":[{"finishReason":"STOP"}]}',
  },
];

/** Each event is a piece of its own, or as many as fit come together. */
const SERVICE = `
const { createServer } = require('node:http');
const [events, together] = process.argv.slice(1).map(Number);
createServer((request, response) => {
  let asked = '';
  request.on('data', (part) => { asked += part; }).on('end', async () => {
    const { event, end } = JSON.parse(asked).sample;
    const line = 'data: ' + JSON.stringify(event) + '\\n\\n';
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    for (let sent = 0; sent < events; sent += together) {
      if (!response.write(line.repeat(together))) await new Promise((free) => response.once('drain', free));
    }
    response.end(end + '\\n\\n');
  });
}).listen(0, '127.0.0.1', function () { console.log(this.address().port); });
`;

/** In milliseconds. */
async function processorTime(work: () => Promise<number>): Promise<number> {
  // `cpuUsage` counts in microseconds, hence the division by 1000 below.
  const before = process.cpuUsage();
  if ((await work()) < EVENTS) throw new Error('Some events are missing.');
  const { user, system } = process.cpuUsage(before);
  return (user + system) / 1000;
}

async function readBare(url: string, sample: object): Promise<number> {
  const { body } = await request(url, { method: 'POST', body: JSON.stringify({ sample }) });
  const decoder = new TextDecoder();
  let rest = '';
  let count = 0;
  for await (const part of body) {
    // A piece may end within a line or a character: the decoder holds back the cut bytes, and
    // `rest` the unfinished line.
    const lines = (rest + decoder.decode(part, { stream: true })).split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) {
      // `data: [DONE]` is passed over, but an end that is JSON counts too and gives 20,001, so the
      // check for missing events can't ask for equality.
      if (!line.startsWith('data: {')) continue;
      JSON.parse(line.slice('data: '.length));
      count += 1;
    }
  }
  return count;
}

const { config, close } = await openScriptedProvider();
// Both numbers divide 20,000, giving 20,000 pieces and 100; with one that doesn't, the service
// would send more events than `EVENTS`.
for (const together of [1, 200]) {
  const service = spawn(process.execPath, ['-e', SERVICE, String(EVENTS), String(together)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The service prints its port once it listens, so waiting for this line also means that it can
  // be asked.
  const [port] = await once(service.stdout, 'data');
  const baseUrl = `http://127.0.0.1:${Number(port)}`;
  for (const { Adapter, ...sample } of PROTOCOLS) {
    // The service looks for `sample` in the request's body, so the adapter has to merge
    // `extraBody` into what it sends.
    const adapter = new Adapter({ ...config, baseUrl, extraBody: JSON.stringify({ sample }) });
    const readOurs = async () => {
      let count = 0;
      // Has to be called at least once for each event: an adapter that joined events would fall
      // short and make the round throw.
      await adapter.streamChat({ model: 'm', messages: [] }, () => {
        count += 1;
      });
      return count;
    };
    const [ours, bare, longest]: [number[], number[], number[]] = [[], [], []];
    for (let round = 0; round < ROUNDS; round++) {
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      ours.push(await processorTime(readOurs));
      delay.disable();
      // The histogram is in nanoseconds, and a new one each round keeps the maxima apart.
      longest.push(delay.max / 1e6);
      bare.push(await processorTime(() => readBare(baseUrl, sample)));
    }
    // The 8 are `data: ` and two line feeds: the first sample has 42 characters, so 50 * 20,000
    // makes 1.0 MB.
    const size = ((JSON.stringify(sample.event).length + 8) * EVENTS) / 1e6;
    compare(`${Adapter.name}, ${size.toFixed(1)} MB, ${together} events a piece`, ours, bare, 1.5);
    console.log(`  longest piece: ${median(longest).toFixed(1)} ms (goal: at most 10)`);
  }
  service.kill();
}
await close();
