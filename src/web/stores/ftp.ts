import { defineStore } from 'pinia';
import { readonly, ref } from 'vue';

export interface FtpConnection {
  id: string;
  name: string;
}

/** The open FTP connections. */
export const useFtpStore = defineStore('FTP', () => {
  const ftpDataConnect = ref<FtpConnection[]>([]);
  const ftpKey = ref('');
  const ftpConnectionActivation = ref({ id: '', sequence: 0 });

  function activateFtpConnection(id: string): void {
    if (!id) return;
    ftpConnectionActivation.value = { id, sequence: ftpConnectionActivation.value.sequence + 1 };
  }

  return {
    ftpDataConnect,
    ftpKey,
    ftpConnectionActivation: readonly(ftpConnectionActivation),
    activateFtpConnection,
  };
});
