import { afterEach, beforeEach, expect, test } from 'vitest';
import { type AgentPage, openAgentPage } from '../../../../test/peers/agent_page';
import { until } from '../../../../test/peers/until';

let page: AgentPage;
beforeEach(async () => {
  page = await openAgentPage();
});
afterEach(() => page.close());

test('a first task', async () => {
  const session = await page.open();
  expect(session.state).toMatchObject({ available: true, error: undefined });
  session.draft = 'look around';
  expect(await session.startTask(session.draft)).toBe(true);
  await until(() => expect(session.activeRun?.result).toContain('look around'));
  expect([session.activePhase, session.draft]).toEqual(['completed', '']);
});
