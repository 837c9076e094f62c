import { watch } from 'vue';
import type { HostAccess } from '../../../types/saved_host';
import { reportOutcome } from '../../calls';
import { useHostKeyNotices } from '../../host_key/use_host_key_notices';
import { t } from '../../locales';
import { hideLoadingMask, showLoadingMask } from '../../widgets/loading_mask';

/** Logs in once and says how that went. */
export async function testConnection(access: HostAccess): Promise<void> {
  // The login may wait for the person to judge the server's key, which nobody can do behind a mask.
  const stop = watch(
    useHostKeyNotices(),
    (questions) => (questions.length > 0 ? hideLoadingMask() : showLoadingMask()),
    { immediate: true },
  );
  await reportOutcome(window.ssh.test(access), t('exitTips.message1'));
  stop();
  await hideLoadingMask();
}
