/*
 * Exercises the Docker tools on a test server whose `docker` is replaced by a shell script, so the
 * commands that the tools build really run, but no engine is needed. The tests share one server,
 * so a test that replaces `docker` calls the function it got back before it ends. The fake mostly
 * echoes its arguments, which lets a test read the built command out of the tool's own result. The
 * last test calls the builders directly, since they refuse wrong arguments before anything runs.
 */
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { shareServer } from '../../../../../test/peers/shared_server';
import {
  buildDockerActionCommand,
  buildDockerInspectCommand,
  buildDockerLogsCommand,
  buildDockerStatsCommand,
  dockerContainerActionTool,
  dockerContainerInspectTool,
  dockerContainerLogsTool,
  dockerContainerStatsTool,
} from './containers';
import {
  buildDockerContainerListCommand,
  dockerContainerListTool,
  dockerContextTool,
  dockerImageListTool,
} from './docker';

/**
 * Set by the callback below, so it can be read inside tests and helpers, but not while the module
 * loads.
 */
let server: ServerFiles;
shareServer(ServerFiles.start, (started) => {
  server = started;
});

/** Replaces `docker` with a script that answers as if the engine had the container "web". */
const replaceDocker = () =>
  server.replaceCommand(
    'docker',
    `state='${server.path('state')}'
last() { for word; do :; done; printf %s "$word"; }
case "$*" in
version*) printf 'client_version=28.2.2\\nserver_version=27.5.1\\n' ;;
*OperatingSystem*) echo 'Debian GNU/Linux 12 (bookworm)' ;;
*SecurityOptions*) echo '["name=seccomp,profile=builtin","name=rootless"]' ;;
'ps --all '* | 'image ls '*) yes '{"Names":"web"}' ;;
ps*) echo '{"Names":"running"}' ;;
stats*'{{json .}}') echo '{"Name":"web"}' ;;
*' -- web')
	case "$*" in
	*'id={{.ID}}'*) printf 'id={{.ID}}\\nimage=web:1\\n' ;;
	*'{{.State.Status}}'*) cat "$state" 2>/dev/null || echo running ;;
	inspect*) echo "$3" ;;
	logs*) shift; echo "$*"; echo 'a warning' >&2 ;;
	pause*) echo 'Error response from daemon: container is already paused' >&2; exit 1 ;;
	*) echo "$*" >"$state"; echo web ;;
	esac ;;
*) echo "Error response from daemon: No such container: $(last "$@")" >&2; exit 1 ;;
esac`,
  );

/**
 * The cast is unchecked: a result without `execution` makes this throw, which fails the test too.
 */
const outputOf = ({ data }: { data: Record<string, unknown> }) =>
  (data.execution as { stdout: string }).stdout;

// The two list tools pipe `docker` through `head`, which would succeed on empty input. Exit code 1
// in their results shows that Docker's own failure isn't lost in the pipe.
test('an engine that has stopped, or is not there, has no empty lists', async () => {
  // The words "Docker daemon" are what marks the engine as unavailable. The text becomes a
  // `printf` format in single quotes, so it must hold neither a quote nor a percent sign.
  const stopped =
    'Cannot connect to the Docker daemon at unix:///var/run/docker.sock. Is the docker daemon running?\n';
  const mend = server.replaceCommand('docker', `printf '${stopped}' >&2; exit 1`);
  const tools = [
    dockerContextTool,
    dockerContainerListTool,
    dockerImageListTool,
    dockerContainerInspectTool,
    dockerContainerLogsTool,
    dockerContainerStatsTool,
    dockerContainerActionTool,
  ];
  // One set of arguments serves the whole list: the tools for a single container read `container`,
  // the last one `action` as well, and the others read neither.
  for (const tool of tools)
    expect(await server.call(tool, { container: 'web', action: 'start' })).toMatchObject({
      ok: false,
      error: stopped,
      data: { available: false, execution: { exitCode: 1 } },
    });
  mend();

  // Here the script's own check for a client ends it with 69, before any `docker` command is
  // tried.
  const bare = await ServerFiles.startSmall();
  expect(await bare.call(dockerContextTool, {})).toMatchObject({
    ok: false,
    error: 'Docker CLI 不可用\n',
    data: { available: false, execution: { exitCode: 69 } },
  });
  // This server isn't the shared one, so the test has to stop it itself.
  await bare.stop();
});

test('the engine, its containers and images are told of, as many as were asked for', async () => {
  const mend = replaceDocker();
  const engine = await server.call(dockerContextTool, {});
  expect([engine.ok, outputOf(engine)]).toEqual([
    true,
    'client_version=28.2.2\nserver_version=27.5.1\nserver_os=Debian GNU/Linux 12 (bookworm)\nrootless=true\n',
  ]);
  // The fake answers with `yes`, which never stops by itself: `head -n 301` has to end it. The
  // 301st line only proves that there is more, so 300 are kept and `hasMore` is true.
  for (const tool of [dockerContainerListTool, dockerImageListTool]) {
    const list = await server.call(tool, { limit: 300 });
    expect([list.data.hasMore, outputOf(list).match(/\n/g)?.length]).toEqual([true, 300]);
  }
  // Without `--all` the fake takes its `ps*` branch and prints a single line, which is below the
  // default limit of 100.
  const running = await server.call(dockerContainerListTool, { all: false });
  expect([running.data.all, outputOf(running)]).toEqual([false, '{"Names":"running"}\n']);
  expect(running.data.hasMore).toBe(false);
  expect(outputOf(await server.call(dockerContainerStatsTool, {}))).toBe('{"Name":"web"}\n');
  mend();
});

test('one container is described without its secrets, and its log holds both outputs', async () => {
  const mend = replaceDocker();
  // The spaces around the name are trimmed, so the result reports "web".
  const inspected = await server.call(dockerContainerInspectTool, { container: ' web ' });
  expect(inspected).toMatchObject({ ok: true, data: { container: 'web', available: true } });
  // The format is the third argument of `docker inspect`, and the fake echoes just that, so this
  // is the template and not a container's data.
  const template = outputOf(inspected);
  // With a 1 in place of each `{{…}}` the template must parse as JSON, and it has one key for each
  // of the 15 members of INSPECTED.
  expect(Object.keys(JSON.parse(template.replace(/\{\{.*?\}\}/g, '1')))).toHaveLength(15);
  // `.Config.Image` may stay: the pattern only hits environment variables, the whole `.Config` and
  // the whole object.
  expect(template).not.toMatch(/Env|json \.Config\}|json \.\}/);

  // No number of lines is given, so the default of 200 applies and one more is asked for, hence
  // 201. The fake writes its warning to stderr, yet it arrives in stdout.
  const log = await server.call(dockerContainerLogsTool, { container: 'web', timestamps: false });
  expect(outputOf(log)).toBe('--tail 201 --since 60m -- web\na warning\n');
  // The `inspect` before the log fails, so its complaint is the error. The engine did answer, so
  // it still counts as available.
  expect(await server.call(dockerContainerLogsTool, { container: 'none' })).toMatchObject({
    error: 'Error response from daemon: No such container: none\n',
    data: { available: true },
  });
  mend();
});

test('an action tells the state before and after it', async () => {
  const mend = replaceDocker();
  const act = (action: string, container = 'web') =>
    server.call(dockerContainerActionTool, { container, action, timeoutSeconds: 15 });
  // The fake stores the arguments of an action as the container's new state, so `status_after`
  // shows the exact command that was run.
  const restarted = await act('restart');
  expect([restarted.ok, outputOf(restarted)]).toEqual([
    true,
    'status_before=running\nstatus_after=restart -t 15 -- web\naction_code=0\n',
  ]);
  // A timeout is passed here too, but `start` has no use for it and its command carries no `-t`.
  expect(outputOf(await act('start'))).toContain('status_after=start -- web\n');
  // A refused action still reports its code in stdout, because the script goes on to print the
  // states before it exits with that code.
  expect(await act('pause')).toMatchObject({
    ok: false,
    error: 'Error response from daemon: container is already paused\n',
    data: { execution: { stdout: expect.stringContaining('action_code=1') } },
  });
  expect((await act('stop', 'none')).error).toContain('No such container');
  // The first look finds the id, and the second call hands it back. The fake gives `{{.ID}}` as id
  // both times, so the comparison succeeds.
  const { call } = await server.lookFirst(dockerContainerActionTool, { container: 'web', action: 'start' });
  expect(call.found).toMatchObject({ id: '{{.ID}}', image: 'web:1' });
  expect(await server.call(dockerContainerActionTool, call)).toMatchObject({ ok: true });
  // With another id the script stops before the action, and the message names the container.
  const other = server.call(dockerContainerActionTool, { ...call, found: { id: 'another' } });
  expect(await other).toMatchObject({ ok: false, error: expect.stringContaining('web') });
  mend();
});

test('what is given is checked first', () => {
  // A space with a semicolon, a leading dot, a leading dash, 129 characters where 128 are allowed,
  // and no text at all. The action is missing as well, but the name is checked first.
  for (const name of ['api; id', '.a', '-a', 'a'.repeat(129), null])
    for (const build of [
      buildDockerInspectCommand,
      buildDockerLogsCommand,
      buildDockerStatsCommand,
      buildDockerActionCommand,
    ])
      expect(() => build(name, undefined)).toThrow('容器 ID 或名称不合法');
  expect(() => buildDockerActionCommand('a', 'rm')).toThrow('Docker 容器动作不受支持');
  expect(() => buildDockerLogsCommand('a', 1001)).toThrow('lines必须是 1 到 1000 之间的整数');
  expect(() => buildDockerContainerListCommand(true, 301)).toThrow('limit必须是 1 到 300 之间的整数');
});
