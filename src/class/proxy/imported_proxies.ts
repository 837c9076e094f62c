import { SavedProxy } from '../../entity/proxy';
import { addEach, type FileRecord } from '../storage/record_file';
import type { ReplacedRecords } from '../storage/replaced_records';
import { addProxy } from './saved_proxies';

/** Adds the proxies of a file, with the ids that they had there. Those that are refused are skipped. */
export async function importProxies(proxies: FileRecord[], replaced: ReplacedRecords): Promise<void> {
  const add = (proxy: FileRecord) => {
    const address = {
      host: proxy.text('host'),
      port: proxy.number('port'),
      protocol: proxy.number('protocol'),
    };
    const login = { user: proxy.text('user'), pass: proxy.text('pass') };
    addProxy({ name: proxy.text('name'), ...address, ...login }, proxy.text('id'));
  };
  await addEach(proxies, replaced.watch('PROXY_REPLACED', SavedProxy, add));
}
