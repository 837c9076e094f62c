/**
 * An AI service whose answers a test writes. It speaks the four protocols of the vendors, each at its usual path
 * below one address, so any saved provider reaches it:
 *
 *     const service = new ModelService();
 *     const baseUrl = `http://127.0.0.1:${await service.listen()}`;
 *     service.script.push(
 *       { toolCalls: [{ name: 'read_file', arguments: { path: '/etc/hosts' } }] },
 *       { text: 'It names this machine.', usage: { input: 120, output: 8 } },
 *     );
 *
 * Each request takes the next answer of `script`; one can be a function of what was asked. An answer can also come
 * in pieces, break off, end too early or hold an error (`ModelAnswer`), or be any other page (`PlainAnswer`): a
 * refusal, a redirect, HTML. What was asked stands in `questions`. After the script, `improvise` answers. What a real
 * service would refuse is refused ahead of the script (`model_refusals.ts`).
 *
 * `npm run dev -- --models` starts it beside the program.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib';
import { AiService } from './ai_service';
import { type Asked, type ModelProtocol, PROTOCOLS, protocolAt } from './model_protocols';
import { refusalOf } from './model_refusals';

export interface ModelToolCall {
  name: string;
  /** A value is written as JSON, a text stands as it is. */
  arguments: unknown;
  /** For services that leave ids out, or repeat them; each call has its own when not given. */
  id?: string;
}

export interface ModelAnswer {
  reasoning?: string;
  text?: string;
  toolCalls?: ModelToolCall[];
  /** In tokens. */
  usage?: { input: number; output: number };
  /** How it ends when not well: at its output limit, without its last events, or with an error in their place. */
  ending?: 'limit' | 'missing' | { message: string; code?: string | number; type?: string };
  /** So many characters an event; 16 when not given. */
  eventCharacters?: number;
  /** Sent so many bytes at a time, with a pause between them. */
  pieceBytes?: number;
  pauseMs?: number;
  /** The connection breaks after so many bytes. */
  breakAfter?: number;
  packing?: keyof typeof PACKERS;
}

/** A page as it stands; a value is written as JSON. */
export interface PlainAnswer {
  status: number;
  headers?: Record<string, string>;
  body?: unknown;
}

/** What the last message says, whatever the protocol. */
export interface ModelQuestion {
  protocol: ModelProtocol;
  model: string;
  /** Whether the answer comes as events or whole. */
  isStream: boolean;
  /** From the person, or from the tools that were called last. */
  from: 'user' | 'tool';
  text: string;
  /** The names of those that may be called. */
  tools: string[];
  headers: IncomingMessage['headers'];
  path: string;
  /** As it came. */
  body: Record<string, unknown>;
}

export type ScriptedAnswer = ModelAnswer | PlainAnswer;

const PACKERS = { gzip: gzipSync, deflate: deflateSync, br: brotliCompressSync };

export class ModelService extends AiService {
  readonly questions: ModelQuestion[] = [];
  readonly script: (ScriptedAnswer | ((question: ModelQuestion) => ScriptedAnswer))[] = [];
  /** For the list of models. */
  models = ['scripted-model'];
  /** What it has found wrong with questions. */
  readonly refusals: string[] = [];
  /** Protocols that it doesn't know, as servers of one's own. */
  lacks: ModelProtocol[] = [];
  private callCount = 0;

  override answer = (request: IncomingMessage, response: ServerResponse) => {
    // Whoever hangs up in the middle has what it wanted.
    this.reply(request, response).catch(() => response.destroy());
  };

  private async reply(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = request.url ?? '';
    const protocol = protocolAt(path);
    if (!protocol) {
      const names = this.models.map((id) => ({ id, name: id, context_length: 65_536 }));
      return send(response, { status: 200, body: { data: names } });
    }
    const body: Asked & Record<string, unknown> = JSON.parse(await text(request));
    const { headers } = request;
    const question = { ...PROTOCOLS[protocol].read(body, path), protocol, headers, path, body };
    this.questions.push(question);
    if (this.lacks.includes(protocol)) return send(response, { status: 404, body: { detail: 'Not Found' } });
    const refusal = refusalOf(protocol, body, question.model);
    if (refusal) {
      this.refusals.push(refusal.message);
      return send(response, { status: refusal.status, body: { error: refusal } });
    }
    const next = this.script.shift() ?? improvise;
    const answer = typeof next === 'function' ? next(question) : next;
    if ('status' in answer) return send(response, answer);
    const calls = (answer.toolCalls ?? []).map((call) => {
      this.callCount += 1;
      const written =
        typeof call.arguments === 'string' ? call.arguments : JSON.stringify(call.arguments ?? {});
      return { id: call.id ?? `call_${this.callCount}`, name: call.name, arguments: written };
    });
    const { events, whole } = PROTOCOLS[protocol].write(question.model, answer, calls);
    if (!question.isStream) return send(response, { status: 200, body: whole });
    await deliver(response, answer, events.join(''));
  }
}

/**
 * For whoever tries the agent by hand. A message such as `read_file {"path":"/etc/hosts"}` calls that tool, one
 * call a line; every other one is repeated, and so is what a tool has given. Whoever asks for a plan gets one, and
 * every answer is approved.
 */
export function improvise({ from, text: said, tools }: ModelQuestion): ModelAnswer {
  const advice = tools.length === 0 && advise(said);
  if (advice) return { text: JSON.stringify(advice) };
  const calls = said.split('\n').flatMap((line) => {
    const [, name = '', written = ''] = /^\s*(\w+)\s*(\{.*\})?\s*$/.exec(line) ?? [];
    return tools.includes(name) ? [{ name, arguments: written || '{}' }] : [];
  });
  const usage = { input: Math.ceil(said.length / 4), output: 20 };
  if (from === 'user' && calls.length > 0) return { toolCalls: calls, usage };
  const heading = from === 'tool' ? '工具返回：' : `我能调用：${tools.join('、') || '无'}。你说：`;
  return { reasoning: '先看看说了什么。', text: `${heading}\n\n${said}`, usage };
}

/** The agent asks for both as JSON, and wants JSON back. */
function advise(said: string): object | undefined {
  if (!said.startsWith('{"task":')) return undefined;
  const { draft } = JSON.parse(said) as { draft?: string };
  if (draft !== undefined) return { approved: true, findings: [] };
  const step = { id: 'step-1', title: '执行', description: '照用户说的做' };
  return { objective: '完成用户的任务', steps: [step] };
}

function send(response: ServerResponse, { status, headers, body = '' }: PlainAnswer): void {
  const content = typeof body === 'string' ? body : JSON.stringify(body);
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(content);
}

async function deliver(response: ServerResponse, answer: ModelAnswer, events: string): Promise<void> {
  const { packing, pieceBytes = Number.POSITIVE_INFINITY, pauseMs = 0, breakAfter } = answer;
  const content = packing ? PACKERS[packing](events) : Buffer.from(events);
  const sent = content.subarray(0, breakAfter);
  response.writeHead(200, {
    'content-type': 'text/event-stream; charset=utf-8',
    ...(packing && { 'content-encoding': packing }),
  });
  for (let at = 0; at < sent.length && !response.destroyed; at += pieceBytes) {
    await new Promise((written) => response.write(sent.subarray(at, at + pieceBytes), written));
    if (pauseMs > 0) await wait(pauseMs, undefined, { ref: false });
  }
  if (breakAfter === undefined) response.end();
  else response.destroy();
}
