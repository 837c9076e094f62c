import { h, ref } from 'vue';
import type { ServiceResult } from '../../types/service_result';
import { answerOf, reportOutcome } from '../calls';
import { t } from '../locales';
import { askToConfirm } from '../widgets/dialogs/confirm_dialog';
import PassphraseField from './PassphraseField.vue';

/**
 * Exports records. The person first has to read that everybody can read the passwords in the file, and to
 * enter the passphrase if there is one. `holds` says what will be in the file.
 */
export async function exportSaved(
  holds: string,
  write: (passphrase: string) => Promise<ServiceResult<unknown>>,
): Promise<void> {
  const account = await answerOf(window.account.get());
  if (!account) return;
  const passphrase = ref('');
  const question = {
    title: t('exporting.title'),
    txt: t('exporting.warning', { holds }),
    okText: t('word.export'),
  };
  const field = (confirm: () => void) =>
    h(PassphraseField, {
      modelValue: passphrase.value,
      'onUpdate:modelValue': (typed: string) => {
        passphrase.value = typed;
      },
      onEnter: confirm,
    });
  if (!(await askToConfirm(question, account.status === 1 ? field : undefined))) return;
  await reportOutcome(write(passphrase.value));
}
