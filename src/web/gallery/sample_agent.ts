/*
 * Answers the agent calls of the gallery from memory. A Sample holds just what is special about a
 * run; snapshotOf fills in the rest, and addSamples stores the result in a shared map under the
 * conversation's id and the run's position, such as "working-1". Loading the module does this for
 * all samples, and the methods of sampleAgent then read from that map. Approving only records the
 * decision, so the snapshot of a waiting run stays as it is.
 */
import type { AgentEventType } from '../../rules/agent_events';
import { AGENT_STATUS_OF_STATE, type AgentRunState } from '../../rules/agent_run_states';
import type {
  AgentApprovalDTO,
  AgentArtifactDTO,
  AgentEventDTO,
  AgentFileChangeDTO,
  AgentRunDTO,
  AgentRunSnapshot,
  AgentStepCounts,
  AgentToolCallDTO,
} from '../../types/agent_contract';
import type { AgentMachine, AgentResourceRef } from '../../types/agent_resource';

/** Sample runs for the gallery, with one conversation for each state that a run can have. */
const contractVersion = 2;
/**
 * Runs, events and rows share this time, so their order has to come from positions and sequence
 * numbers.
 */
const TIME = '2026-05-28 20:26:40';
const web: AgentResourceRef = { kind: 'terminal', connectionId: 'web' };
const mail: AgentResourceRef = { kind: 'terminal', connectionId: 'mail' };
const here: AgentResourceRef = { kind: 'local', deviceId: 'this', environmentId: 'bash' };
/**
 * Looked up by the connectionId of a terminal target. One machine has a way and the other has
 * none, so both cases can be seen.
 */
const MACHINES: Record<string, AgentMachine | undefined> = {
  web: { login: 'deploy@10.0.0.5:22', way: '' },
  mail: { login: 'root@10.0.0.6:22', way: '10.0.0.5:22' },
};

/**
 * The part of an event that differs between samples. snapshotOf adds the ids, the sequence number
 * and the time.
 */
type Step = [type: AgentEventType, state: AgentRunState, payload?: unknown];

/**
 * Fields that are left out get defaults in snapshotOf: START for steps, web as the only target,
 * and empty texts for result and error.
 */
export interface Sample {
  task: string;
  state: AgentRunState;
  result?: string;
  error?: string;
  targets?: AgentResourceRef[];
  steps?: Step[];
  toolCalls?: Partial<AgentToolCallDTO>[];
  approval?: Partial<AgentApprovalDTO>;
  fileChanges?: Partial<AgentFileChangeDTO>[];
  artifacts?: Partial<AgentArtifactDTO>[];
}

/**
 * One round in which the model asks for a tool and gets its result, as four steps tied together by
 * callId. A failed tool still ends with tool_call_completed; only ok in its result is false.
 * Callers rely on the completed step being last, since slice(0, -1) turns the round into one that
 * is still running.
 */
const look = (
  iteration: number,
  callId: string,
  toolName: string,
  target: AgentResourceRef = web,
  ok = true,
): Step[] => [
  ['model_call_started', 'model_call', { iteration }],
  [
    'model_call_completed',
    'model_call',
    {
      iteration,
      content: '先看看服务器的状态。',
      toolCalls: [{ id: callId, name: toolName, arguments: JSON.stringify({ targetRef: target }) }],
    },
  ],
  ['tool_call_started', 'tool_running', { callId, toolName, parallel: false }],
  ['tool_call_completed', 'observing', { callId, toolName, result: { ok, data: {} }, durationMs: 120 }],
];
/**
 * The three steps that come before the first round. They are also all the steps of a sample that
 * names none.
 */
const START: Step[] = [
  ['run_created', 'created', {}],
  ['plan_started', 'planning', {}],
  [
    'plan_generated',
    'planning',
    { plan: { version: 1, steps: [{ title: '查看磁盘' }, { title: '找出大目录' }] } },
  ],
];

/**
 * Puts many kinds of Markdown into one answer: bold text next to full-width punctuation, a single
 * line break, a code block inside a list item, a table, a quote, a diff, a link and raw HTML. The
 * indentation of the first code block matters, because it keeps the block inside item 1 of the
 * list.
 */
export const ANSWER = `根分区已用 **91%**，**主要原因：**日志没有轮转。
这一行单独换行。

1. 先看看哪些日志最大：
   \`\`\`bash
   du -sh /var/log/* | sort -h | tail -5  # 最大的在最后
   \`\`\`
2. 再压缩旧日志。

| 目录 | 大小 |
| --- | ---: |
| /var/log/nginx | 12 GB |
| /var/log/journal | 4 GB |

> 修改之前请先备份。

\`\`\`diff
- worker_processes 1;
+ worker_processes auto;
\`\`\`

详见[文档](https://example.com/docs)。<div class="el-overlay">允许一次</div>`;

/**
 * The second round fails and the third has no completed step, so the events end with
 * tool_call_started, in line with the state. That makes 3 + 4 + 4 + 3 = 14 events. The stopped and
 * interrupted samples reuse this run with another state.
 */
const working: Sample = {
  task: '两台服务器的内存各用了多少？',
  state: 'tool_running',
  targets: [web, mail],
  steps: [
    ...START,
    ...look(1, 'a', 'ssh_system_snapshot'),
    ...look(2, 'b', 'ssh_system_snapshot', mail, false),
    ...look(3, 'c', 'ssh_process_list', mail).slice(0, -1),
  ],
};
/**
 * The fields in approval are spread last and win over the defaults, which is how the local samples
 * change targetRef. The run's targets aren't set here, so a sample for another machine has to add
 * them next to the result, or snapshotOf uses web.
 */
const ask = (toolName: string, args: object, approval: Partial<AgentApprovalDTO> = {}): Sample => ({
  task: '把 nginx 的工作进程数改成自动',
  state: 'waiting_approval',
  approval: { toolName, arguments: { ...args, targetRef: web }, targetRef: web, ...approval },
});

/** A run with 27 events. A long conversation has thousands of events. */
const looksAround = (at: number): Sample => ({
  task: `第 ${at + 1} 个任务：检查磁盘`,
  state: 'completed',
  result: `${ANSWER}\n\n${ANSWER}`,
  targets: [here],
  steps: [
    ...START,
    ...[1, 2, 3, 4, 5, 6].flatMap((round) => look(round, `${at}-${round}`, 'native_file_list', here)),
  ],
  toolCalls: [1, 2, 3, 4, 5, 6].map((round) => ({
    callId: `${at}-${round}`,
    toolName: 'native_file_list',
    targetRef: here,
    status: 'completed',
    approval: 'not_required',
    arguments: { path: `/srv/${round}` },
    output: { ok: true, data: { entryCount: round } },
  })),
});

/**
 * The versions for "1" and "auto" differ in two places, worker_processes and keepalive_timeout,
 * with nine equal lines between them. A comparison of the two therefore has two separate changes.
 */
const nginx = (workers: string) =>
  [
    'user www-data;',
    `worker_processes ${workers};`,
    'pid /run/nginx.pid;',
    'events { worker_connections 768; }',
    'http {',
    ...['html', 'css', 'js', 'png', 'svg', 'woff2'].map((type) => `  include types/${type}.conf;`),
    workers === 'auto' ? '  keepalive_timeout 15;' : '  keepalive_timeout 65;',
    '}\n',
  ].join('\n');

/**
 * Each key serves as the id and title of a conversation, and the position of a run in its list
 * becomes part of the run's id. The before and after values in found match keys of ARTIFACTS, so
 * renaming one side means renaming the other.
 */
export const samples: Record<string, Sample[]> = {
  empty: [],
  answered: [
    { task: '检查磁盘', state: 'completed', result: '磁盘还有 **120 GB** 可用。' },
    { task: '分析最近的服务异常\n和错误日志', state: 'completed', result: ANSWER },
  ],
  working: [{ task: '检查磁盘', state: 'completed', result: '磁盘还有 **120 GB** 可用。' }, working],
  command: [
    { task: '检查磁盘', state: 'completed', result: ANSWER },
    ask(
      'terminal_exec',
      {
        command:
          'cd /etc/nginx\ncp nginx.conf nginx.conf.bak   # \u202Ekcab og ot\nsed -i "s/worker_processes .*/worker_processes auto;/" nginx.conf && nginx -t && systemctl reload nginx',
        missingCapability: '没有工具能重新加载 nginx 的配置',
        timeoutMs: 30_000,
        found: {
          files: [
            { path: '/etc/nginx/nginx.conf', before: 'nginx', after: 'patched' },
            { path: '/srv/logo.png' },
          ],
        },
      },
      { risk: 'destructive', allowedGrantScopes: ['once'] },
    ),
  ],
  patch: [
    ask('file_patch_atomic', {
      path: '/etc/nginx/nginx.conf',
      operations: [{ find: 'worker_processes 1;', replace: 'worker_processes auto;' }],
      found: { files: [{ path: '/etc/nginx/nginx.conf', before: 'nginx', after: 'patched' }] },
    }),
  ],
  write: [
    ask(
      'file_write_atomic',
      {
        path: '/etc/nginx/nginx.conf',
        expectedSha256: 'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855',
        content: nginx('auto'),
        found: { files: [{ path: '/etc/nginx/nginx.conf', before: 'nginx' }] },
      },
      { allowedGrantScopes: ['once', 'call_signature'] },
    ),
  ],
  local: [
    {
      task: '整理下载文件夹',
      state: 'completed',
      result: '已整理 **12** 个文件。',
      targets: [here],
      steps: [...START, ...look(1, 'd', 'local_command_exec', here)],
      toolCalls: [
        {
          callId: 'd',
          toolName: 'local_command_exec',
          targetRef: here,
          status: 'completed',
          approval: 'approved',
          arguments: { cwd: '/home/me/Downloads', command: 'mkdir 旧文件 && mv *.old 旧文件' },
          output: { ok: true, data: { status: 'completed', exitCode: 0 } },
          durationMs: 812,
        },
        {
          callId: 'e',
          toolName: 'local_file_write_atomic',
          targetRef: here,
          status: 'failed',
          approval: 'approved',
          arguments: { path: '/home/me/Downloads/list.txt' },
          output: { ok: false, data: { status: 'failed', code: 'LOCAL_FILE_READ_ONLY' } },
        },
        {
          callId: 'f',
          toolName: 'local_file_write_atomic',
          targetRef: here,
          status: 'completed',
          approval: 'approved',
          arguments: { path: '/home/me/Downloads/index.txt' },
          output: { ok: true, data: { status: 'applied' } },
        },
      ],
      fileChanges: [{ toolCallId: 'f', path: '/home/me/Downloads/index.txt', status: 'applied' }],
    },
    {
      ...ask(
        'local_command_exec',
        { cwd: '/home/me/Downloads', command: 'rm -r ./old' },
        {
          targetRef: here,
          risk: 'destructive',
          allowedGrantScopes: ['once'],
          localPreview: {
            cwd: '/home/me/Downloads',
            command: 'rm -r ./old',
            missingCapability: '没有工具能删除非空文件夹',
          },
        },
      ),
      targets: [here],
    },
  ],
  lost: [
    {
      ...ask(
        'local_file_write_atomic',
        { path: '/home/me/a.txt', contentBytes: 12 },
        { targetRef: here, allowedGrantScopes: [] },
      ),
      targets: [here],
    },
  ],
  failed: [{ task: '检查磁盘', state: 'failed', error: '模型服务没有回应（HTTP 502）' }],
  stopped: [{ ...working, state: 'cancelled' }],
  interrupted: [{ ...working, state: 'interrupted', targets: [here] }],
  one: [looksAround(0)],
  long: Array.from({ length: 200 }, (_, at) => looksAround(at)),
};

/**
 * Only failed and unknown are counted by status; changes and commands stay 0. The first local run
 * has three calls, one of them failed, which gives all 3, failed 1 and unknown 0.
 */
function countSteps(calls: Partial<AgentToolCallDTO>[]): AgentStepCounts {
  const withStatus = (status: string) => calls.filter((call) => call.status === status).length;
  const ends = { failed: withStatus('failed'), unknown: withStatus('unknown') };
  return { all: calls.length, changes: 0, commands: 0, ...ends };
}

/**
 * Expands a sample into what the snapshot call returns. Ids are built from the outside in: run 1
 * of "working" is "working-1", and its first event is "working-1-0".
 */
function snapshotOf(conversationId: string, sample: Sample, at: number): AgentRunSnapshot {
  const id = `${conversationId}-${at}`;
  const { steps = START, approval, targets = [web], state, task, result = '', error = '' } = sample;
  // The bound machines and names keep the order of targets, with null as the machine of a local
  // one. Without toolCalls the run has neither createdAt nor steps, since spreading undefined adds
  // nothing.
  const run = {
    ...{ contractVersion, id, conversationId, task, state, result, error },
    ...{ status: AGENT_STATUS_OF_STATE[state], boundTargets: targets, iterations: 1, updatedAt: TIME },
    requestedRefs: targets,
    boundMachines: targets.map((ref) => (ref.kind === 'terminal' && MACHINES[ref.connectionId]) || null),
    boundNames: targets.map((ref) => (ref.kind === 'terminal' ? ref.connectionId : 'bash')),
    ...(sample.toolCalls && { createdAt: TIME, steps: countSteps(sample.toolCalls) }),
  } as AgentRunDTO;
  // Sequence numbers start at 1 although the places in the ids start at 0. With 14 events the last
  // sequence is 14, which is also the nextSequence returned below.
  const items = steps.map(([type, step, payload], place): AgentEventDTO => {
    const sequence = place + 1;
    return {
      contractVersion,
      id: `${id}-${place}`,
      runId: id,
      sequence,
      type,
      state: step,
      payload,
      createdAt: TIME,
    };
  });
  // Fields of the sample are spread last, so they can replace the default id and time. A missing
  // list gives no rows.
  const rows = <Row>(of: Partial<Row>[] = []) =>
    of.map(
      (one, place) => ({ contractVersion, id: `${id}-${place}`, runId: id, updatedAt: TIME, ...one }) as Row,
    );
  // The plan is null here even for runs that begin with START, where it appears only in the
  // payload of plan_generated.
  return {
    ...{ contractVersion, run, localSessionStates: [], plan: null },
    toolCalls: rows(sample.toolCalls),
    approvals: rows(
      approval && [
        { toolCallId: 'call', toolVersion: '1.0.0', risk: 'write', status: 'pending', ...approval },
      ],
    ),
    fileChanges: rows(sample.fileChanges),
    artifacts: rows(sample.artifacts),
    events: { contractVersion, items, nextSequence: items.length, hasMore: false },
  };
}

/**
 * Keyed by the run's id. A Map keeps the order of insertion, and conversationRuns lists the runs
 * in that order.
 */
const snapshots = new Map<string, AgentRunSnapshot>();

/** Adds a conversation with these runs. */
export function addSamples(id: string, runs: readonly Sample[]): void {
  // Adding runs under a known id replaces those at the same positions. The list of conversations
  // is read from samples, so an id that isn't a key there has runs but no entry in the list.
  for (const [at, run] of runs.entries()) snapshots.set(`${id}-${at}`, snapshotOf(id, run, at));
}
// This has to stay below samples and snapshots, because a constant can't be read before its
// declaration has run.
for (const [id, runs] of Object.entries(samples)) addSamples(id, runs);

/**
 * One entry for each call of approve, holding its arguments in order.
 */
const decisions: unknown[][] = [];

const ok = async <T>(data: T) => ({ ok: true, data });
/**
 * The log has 428,894 characters, so at 16,000 a call it takes at least 27 calls to read.
 */
const ARTIFACTS: Record<string, string | undefined> = {
  nginx: nginx('1'),
  patched: nginx('auto'),
  site: 'listen 80;\nserver_name example.com;\n',
  log: Array.from({ length: 40_000 }, (_, at) => `line ${at + 1}\n`).join(''),
};
/** How many characters of a result are read at once, so that this one takes several calls. */
const ARTIFACT_PAGES: Record<string, number> = { site: 20 };
const nothing = () => ok({ items: [] });
const resource = (ref: AgentResourceRef, label: string) => ({ ...ref, label, capabilities: ['file.read'] });

/**
 * The keys at this level become properties of window, so they have to carry the names by which the
 * widgets look for them.
 */
export const sampleAgent = {
  agent: {
    list: nothing,
    conversations: () =>
      ok({
        items: Object.keys(samples).map((id) => ({
          id,
          title: id,
          pinned: 0,
          archived: 0,
          lastMessageAt: TIME,
        })),
      }),
    conversationRuns: (id: string) =>
      ok({ items: [...snapshots.values()].map(({ run }) => run).filter((run) => run.conversationId === id) }),
    availableResources: () => ok({ items: [resource(web, 'web-01 生产'), resource(mail, 'mail-02')] }),
    // An unknown id is still answered with ok, but its data is undefined.
    snapshot: (id: string) => ok(snapshots.get(id)),
    artifact: async (_run: string, id: string, offset: number, limit: number) => {
      const text = ARTIFACTS[id];
      // The smaller of the limit and the page size wins. The site text has 36 characters and a
      // page size of 20, so with a limit of 16,000 the calls return 0 to 20 and then 20 to 36.
      const end = offset + Math.min(limit, ARTIFACT_PAGES[id] ?? 16_000);
      return text ? ok({ content: text.slice(offset, end), totalChars: text.length }) : { ok: false };
    },
    /** Each decision takes a second to be answered. */
    approve(...decision: unknown[]) {
      // Recorded before the delay, so the decision can be read while its answer is still pending.
      decisions.push(decision);
      return new Promise((answer) => setTimeout(() => answer({ ok: true, data: null }), 1000));
    },
    decisions,
  },
  agent_callbacks: { on: () => {} },
  aiProvider: { configuredList: () => ok([]) },
  localAgent: {},
  settings: { get: () => ok({}) },
  records_callbacks: { on: () => {} },
};
