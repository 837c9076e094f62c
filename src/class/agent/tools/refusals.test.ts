/*
 * Calls the built-in tools with poor arguments while English is chosen, and looks for Chinese
 * characters in whatever comes back. A second test checks that a held-back call is recognised by
 * its message in either language. The chosen language is shared state, so it is set at the start
 * of each test and put back to Chinese at the end.
 */
import { afterAll, expect, test } from 'vitest';
import { ServerFiles } from '../../../../test/peers/agent_files';
import { callTool } from '../../../../test/peers/agent_tools';
import { shareServer } from '../../../../test/peers/shared_server';
import { messageOf } from '../../../common/errors';
import { speak } from '../../../common/say';
import { heldBack, wasHeldBack } from '../policy/programs';
import { createBuiltinAgentTools } from './catalogue';

let files: ServerFiles;
shareServer(ServerFiles.start, (server) => {
  files = server;
});
afterAll(() => speak('zh-CN'));

const CHINESE = /\p{Script=Han}/u;

test('whoever reads the program in English is refused in English, by every tool, whatever was asked', async () => {
  speak('en-US');
  const tools = createBuiltinAgentTools();
  const refusals: string[] = [];
  for (const { name, parameters } of tools.descriptions()) {
    const tool = tools.get(name);
    const names = Object.keys(parameters.properties ?? {});
    // Each value is given to all parameters of a tool at once.
    for (const value of [undefined, 'none', '/none/none', '/etc', '', -1, 1]) {
      const args = Object.fromEntries(names.map((parameter) => [parameter, value]));
      // Commands and signals would really be carried out.
      if (!tool || (value !== undefined && ('command' in args || 'pid' in args))) continue;
      // A tool may refuse by an answer or by throwing; both become text here.
      const answer = callTool(tool, args, [files.host]).then(
        ({ error, data }) => `${error} ${JSON.stringify(data)}`,
        messageOf,
      );
      refusals.push(`${name}: ${await answer}`);
    }
  }
  // Without this, the next check would also pass if hardly any tool had been called.
  expect(refusals.length).toBeGreaterThan(100);
  expect(refusals.filter((text) => CHINESE.test(text))).toEqual([]);
});

test('a call that was held back is known again after the language has changed', () => {
  speak('en-US');
  const { message } = heldBack('AGENT_GRAVE_LINE');
  speak('zh-CN');
  // The first message was written in English and the second in Chinese, and both are judged while
  // Chinese is chosen.
  expect([message, heldBack('AGENT_GRAVE_LINE').message].map(wasHeldBack)).toEqual([true, true]);
});
