import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { CloudService } from '../../../test/peers/cloud_service';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { buildSettings } from '../../common/build_settings';
import { AiProvider } from '../../services/ai';
import { cloudAccount } from '../cloud/account';

let data: Handles;
let service: CloudService;

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  data = openHandles();
  service = new CloudService();
  buildSettings.api = await service.listen();
});
afterAll(() => {
  service.close();
  data.close();
});

/** The models of the account's provider as "name on-or-off", the default one marked. */
async function models(): Promise<string[]> {
  const view = await AiProvider.get('builtin_provider_kvai');
  if (!view.ok) throw new Error(view.error);
  const { defaultModelId } = view.data;
  return view.data.models.map(
    ({ id, model, enabled }) => `${model} ${enabled}${id === defaultModelId ? ' default' : ''}`,
  );
}

const asked = () => service.requests.filter((path) => path.startsWith('/kvai/v1/models')).length;

test('the service’s first model is the only one, and stays while the service can’t be asked', async () => {
  expect(await AiProvider.syncAccountProviderModels()).toMatchObject({ error: '请先登录', code: 1004 });
  await cloudAccount().login('ada');
  const synced = (value: boolean) => ({ ok: true, data: { synced: value } });
  service.aiModels = { data: [] };
  expect(await AiProvider.syncAccountProviderModels()).toEqual(synced(false));
  // Nobody waits for a service that never answers.
  service.fault = (path) => (path.startsWith('/kvai') ? 'silent' : undefined);
  expect(await AiProvider.activate('builtin_provider_kvai')).toMatchObject({ data: { enabled: 1 } });
  service.fault = () => undefined;
  service.aiModels = { code: 1000, data: { list: [{ id: 'first' }, { id: 'second' }] } };
  expect(await AiProvider.activate('builtin_provider_kvai')).toMatchObject({
    data: { enabled: 1, models: [{ model: 'first', supportTools: 1 }] },
  });
  const before = asked();
  expect(await AiProvider.syncAccountProviderModels()).toEqual(synced(true));
  expect(asked()).toBe(before);
  service.aiModels = { data: [{ id: 'second' }] };
  // The access token has run out, which the service says in one of two ways.
  service.expireTokens();
  expect(await AiProvider.syncAccountProviderModels(true)).toEqual(synced(true));
  expect([await models(), asked()]).toEqual([['first 0', 'second 1 default'], before + 2]);
  service.aiModels = [{ id: 'first' }];
  let refusals = 1;
  service.fault = (path) => (path.startsWith('/kvai') && refusals-- > 0 ? 'unauthorized' : undefined);
  expect(await AiProvider.syncAccountProviderModels(true)).toEqual(synced(true));
  expect([await models(), asked()]).toEqual([['first 1 default', 'second 0'], before + 4]);
  refusals = 9;
  expect(await AiProvider.syncAccountProviderModels(true)).toEqual(synced(true));
  expect([await models(), asked()]).toEqual([['first 1 default', 'second 0'], before + 6]);
  expect(data.queued()).toEqual([]);
});
