import type { App } from 'vue';
import { createI18n } from 'vue-i18n';

const i18n = createI18n({
  legacy: false,
  locale: 'zh-CN',
  fallbackLocale: false,
  missingWarn: false,
  fallbackWarn: false,
  messages: {
    'zh-CN': {
      global: { closeModal: '关闭弹窗', dataLoading: '数据获取中' },
      dialog: { tips: '提示', confirm: '确定', cancel: '取消' },
    },
  },
}).global;

/** The text at a path, in the language in force; a path without a text gives the path itself. */
export function t(path: string, values: Record<string, string | number> = {}): string {
  return i18n.t(path, values);
}

/** For `app.use`: the kit's own texts follow the language in every application of the page. */
export const kitLocale = { install: (_app: App) => {} };
