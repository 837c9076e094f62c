import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../test/peers/handles';
import { PageDocument } from '../../test/peers/page_document';
import { LocalAgent } from './local_agent';

let handles: Handles;
let page: PageDocument;
beforeAll(() => {
  handles = openHandles();
  page = new PageDocument(handles.userData);
});
afterAll(() => {
  page.close();
  handles.close();
});

const refused = (error: string, code: string) => ({ ok: false, error, code });

test('a page gets this machine’s shells, and of a failure its code alone', async () => {
  const catalogue = await LocalAgent.listEnvironments(page.owner);
  if (!catalogue.ok) throw new Error(catalogue.error);
  const { deviceId, defaultEnvironmentId, environments } = catalogue.data;
  const preferred = environments.find(({ ref }) => ref.environmentId === defaultEnvironmentId);
  expect(preferred).toMatchObject({ availability: 'ready', ref: { deviceId } });
  expect(preferred?.capabilities).toEqual(expect.arrayContaining(['command.exec', 'file.write.atomic']));

  const more = ['more'] as unknown as [];
  expect([
    await LocalAgent.listEnvironments(page.owner, ...more),
    await LocalAgent.revokeExecutions(page.owner, ...more),
    await LocalAgent.prepareContext(page.owner, {} as never),
    await LocalAgent.cancelPreparation(page.owner, 'none'),
  ]).toEqual([
    refused('本机环境检测未完成', 'LOCAL_AGENT_INVALID_INPUT'),
    refused('本机执行权限撤销未完成', 'LOCAL_AGENT_INVALID_INPUT'),
    refused('本机执行上下文准备未完成', 'LOCAL_AGENT_INVALID_INPUT'),
    refused('本机准备取消未完成', 'LOCAL_AGENT_INVALID_INPUT'),
  ]);
  const before = page.owner;
  page.reload();
  expect(await LocalAgent.revokeExecutions(before)).toMatchObject({ code: 'LOCAL_CALLER_FORBIDDEN' });
  expect(await LocalAgent.revokeExecutions(page.owner)).toEqual({
    ok: true,
    data: { authorizationEpoch: 2, affectedRunIds: [] },
  });
});
