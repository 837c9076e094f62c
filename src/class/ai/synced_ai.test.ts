/*
 * Plays two installations of one person, and at times a guest, against a cloud service that the
 * test itself starts. Code inside `do` works on the data of that installation, and changes travel
 * when one side pushes and the other pulls. The tests then compare what each device holds: which
 * fields arrive, which stay local, and what happens when both sides change the same record. Every
 * test starts with a new service and two signed-in installations, so no records carry over.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { CloudService } from '../../../test/peers/cloud_service';
import { Installation } from '../../../test/peers/installation';
import { buildSettings } from '../../common/build_settings';
import { requireHandle } from '../../common/common';
import { AiProviderEntity } from '../../entity/ai_provider';
import type { AiProviderFields } from '../../types/ai_provider';
import { takeForeignRecords } from '../cloud/other_accounts';
import { findRow } from '../database/rows';
import { addProxy, deleteProxy } from '../proxy/saved_proxies';
import { sharedCipher } from '../secrets/cipher';
import { selectModels, setDefaultModel } from './models';
import {
  activateProvider,
  addProvider,
  deleteProvider,
  getProvider,
  listProviders,
  updateProvider,
} from './providers';

let service: CloudService;
let office: Installation;
let laptop: Installation;

beforeEach(async () => {
  service = new CloudService();
  // The address has to be set before the installations sign in, since it is known only once the
  // service listens.
  buildSettings.api = await service.listen();
  office = new Installation();
  laptop = new Installation();
  for (const one of [office, laptop]) {
    // Called for its side effect: listing runs `migrateLegacyProviders`, so the saved rows are
    // brought up to date before the sign-in.
    one.do(listProviders);
    await one.signIn();
  }
});
afterEach(() => {
  office.close();
  laptop.close();
  service.close();
});

/** The providers as "name way-to-it current-or-not: models", the default one marked. */
const providers = (one: Installation) =>
  one.do(() =>
    listProviders().map(({ name, proxyType, enabled, models, defaultModelId }) => {
      const texts = models.map(({ id, model }) => (id === defaultModelId ? `${model}!` : model));
      // Sorting makes the text independent of the order in which the models are saved.
      return `${name} ${proxyType} ${enabled}: ${texts.sort().join(' ')}`;
    }),
  );

test('providers and their models reach other devices, and the account’s own stays where it is', async () => {
  const id = await office.do(async () => {
    addProxy({ name: 'p', host: 'proxy', port: 1, protocol: 0, user: '', pass: '' }, 'proxy');
    const fields = { vendor: 'deepseek', apiKey: 'secret key', proxyType: 1, proxyId: 'proxy' };
    const provider = addProvider(fields);
    selectModels(provider.id, [{ model: 'deepseek-flash' }, { model: 'deepseek-v4-pro' }]);
    // Makes the provider current at the office, so that the 0 expected on the laptop proves that
    // this choice doesn't travel.
    await activateProvider(provider.id);
    // The proxy goes while the provider still refers to it. The laptop is expected to receive the
    // provider with proxy type 1 all the same.
    deleteProxy('proxy');
    return provider.id;
  });
  await office.push();
  // Neither the key in clear text nor anything of the account's own provider may be among the
  // uploaded values.
  expect(
    service
      .changesOf('ada')
      .map(({ Value }) => Value)
      .join(),
  ).not.toMatch(/secret key|kvai/);
  await laptop.pull();
  // "DeepSeek 1 0" reads as proxy type 1 and not current: `addProvider` gives a restored provider
  // that is new here `enabled` 0, whatever the other device had.
  const expected = ['Kelvo AI 0 0: ', 'DeepSeek 1 0: deepseek-flash! deepseek-v4-pro'];
  expect(providers(laptop)).toEqual(expected);
  // Read straight from the table, because the view that `getProvider` returns has its key blanked.
  const key = laptop.do(() => findRow(requireHandle('dataSource'), AiProviderEntity, id)?.apiKey);
  expect(key).toBe('secret key');

  // Another account knows none of these records, until the person hands them over.
  laptop.signOut();
  await laptop.signIn('eve');
  // Changes a record that came with the first account while the second is signed in; the push
  // after it must upload nothing.
  laptop.do(() => selectModels(id, [{ model: 'deepseek-v4-pro' }]));
  await laptop.push();
  expect(service.changesOf('eve')).toEqual([]);
  await laptop.do(takeForeignRecords);
  await laptop.push();
  const guest = new Installation();
  await guest.signIn('eve');
  await guest.pull();
  // Picking the second model alone moved the default mark to it, but the first one stays in the
  // list.
  expect(providers(guest)).toEqual(['Kelvo AI 0 0: ', 'DeepSeek 1 0: deepseek-flash deepseek-v4-pro!']);
  guest.close();

  // The deletion is made under the first account, and reaches the laptop once that account is
  // signed in there again.
  office.do(() => deleteProvider(id));
  await office.push();
  laptop.signOut();
  await laptop.signIn();
  await laptop.pull();
  expect(providers(laptop)).toEqual(expected.slice(0, 1));
});

async function syncAll(): Promise<void> {
  // Two rounds are needed. In the first, the office pulls before the laptop has pushed, so it gets
  // the laptop's changes in the second; the laptop's last pull then fetches whatever the office
  // has pushed meanwhile.
  for (const one of [office, laptop, office, laptop]) {
    await one.pull();
    await one.push();
  }
}

test('a vendor’s plan arrives as that plan, not as an address of the person’s own', async () => {
  const fields = {
    vendor: 'alibaba',
    apiKey: 'key',
    endpointSource: 'preset',
    endpointOptionId: 'token_plan',
  };
  const { id, baseUrl } = office.do(() => addProvider(fields as AiProviderFields));
  await syncAll();
  const plan = { baseUrl, endpointSource: 'preset', endpointOptionId: 'token_plan' };
  expect(laptop.do(() => getProvider(id))).toMatchObject(plan);
});

test('each device keeps its current provider, and what either has changed of one arrives at both', async () => {
  const [one, two] = office.do(() => {
    const add = (vendor: string) => addProvider({ vendor, apiKey: 'old key' }).id;
    return [add('deepseek'), add('openai')];
  }) as [string, string];
  await syncAll();
  // `activateProvider` switches off the others on its own device and doesn't queue the provider,
  // so the two choices can differ for good.
  await office.do(() => activateProvider(one));
  await laptop.do(() => activateProvider(two));
  // Both devices change the same record before either has synced, but in different fields.
  // `queueProvider` passes on the row before and after, and both changes must survive.
  office.do(() => updateProvider(two, { apiKey: 'new key' }));
  laptop.do(() => updateProvider(two, { name: 'renamed' }));
  await syncAll();
  for (const [installation, current] of [
    [office, one],
    [laptop, two],
  ] as const) {
    installation.do(() => {
      expect(listProviders().flatMap(({ id, enabled }) => (enabled === 1 ? id : []))).toEqual([current]);
      const saved = findRow(requireHandle('dataSource'), AiProviderEntity, two);
      expect([saved?.name, saved?.apiKey]).toEqual(['renamed', 'new key']);
    });
  }
});

test('the models that are picked after a change of vendor are on at every device', async () => {
  const { id } = office.do(() => addProvider({ vendor: 'deepseek', apiKey: 'key' }));
  office.do(() => selectModels(id, [{ model: 'deepseek-flash' }]));
  await syncAll();
  office.do(() => {
    // The change of vendor runs `giveModelsTo`, which clears the default and sets `enabled` to 0
    // on the saved model. Picking `deepseek-flash` again must therefore switch it back on, and the
    // other device has to end with 1, not with the 0 in between.
    updateProvider(id, {
      ...{ vendor: 'moonshot', apiKey: 'other', adapter: 'openai_compatible', endpointMode: 'append_v1' },
      ...{ protocol: 'openai_compatible', baseUrl: 'https://x', modelsUrl: 'https://x/v1/models' },
    });
    const [, second] = selectModels(id, [{ model: 'kimi-k3' }, { model: 'deepseek-flash' }]);
    setDefaultModel(id, second?.id ?? '');
  });
  await syncAll();
  const [there, here] = [laptop, office].map((one) => one.do(() => getProvider(id)));
  expect(there?.models.map(({ model, enabled, vendor }) => [model, enabled, vendor])).toEqual([
    ['deepseek-flash', 1, 'moonshot'],
    ['kimi-k3', 1, 'moonshot'],
  ]);
  // Ids can be compared across devices because a restored model is added under the id that it came
  // with.
  expect(there?.defaultModelId).toBe(here?.defaultModelId);
});

test('nothing from elsewhere touches the account’s own provider', async () => {
  const own = 'builtin_provider_kvai';
  // `value` is spread last, so the model and the Zhipu row below replace the id inside the
  // payload, while `ExtId` stays that of the account's provider.
  const change = (TableName: string, Action: string, value: object) =>
    service.addChange('ada', { TableName, ExtId: own, Action, Value: JSON.stringify({ id: own, ...value }) });
  const other = { vendor: 'deepseek', name: 'x', apiKey: 'x', baseUrl: 'https://x' };
  // This one is recognised by its vendor. Those of the next line claim another vendor, and are
  // stopped because the saved row with that id is the account's own.
  change('ai_provider', 'insert', { ...other, vendor: 'kvai' });
  for (const action of ['insert', 'update', 'delete']) change('ai_provider', action, other);
  change('ai_model', 'insert', { id: 'm', providerId: own, name: 'm', model: 'm' });
  // A device with an earlier version keeps a vendor's name and address in its program.
  change('ai_provider', 'insert', {
    ...{ id: 'builtin_provider_zhipu', vendor: 'zhipu', builtin: 1, apiKey: sharedCipher.encrypt('key') },
    ...{ name: '', baseUrl: '', chatCompletionsUrl: '', modelsUrl: '', endpointSource: 'preset' },
  });
  // Changes that are passed over don't make the pull fail.
  expect(await laptop.pull()).toBe(true);
  // The Zhipu row came with an empty name; the one shown here is filled in from the vendor's
  // template.
  expect(providers(laptop)).toEqual(['Kelvo AI 0 0: ', 'Zhipu AI 0 0: ']);
});
