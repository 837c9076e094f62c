/** What the installer reports at its end. */
export interface InstallReport {
  /** What a person needs to log in to the panel, each line as "label: value". */
  lines: string[];
  /** The key by which this program connects to the panel; empty when the installer has made none. */
  secretKey: string;
}

const SUCCESS = 'Kelvo面板安装成功';
/** The last text of the installer, whether it succeeded or not. */
export const LAST_WORD = '安装日志路径';

const VERSION = '面板版本';
const PUBLIC_ADDRESS = '外网面板地址';
const LOCAL_ADDRESS = '内网面板地址-';
const ACCOUNT = '面板账号';
const PASSWORD = '面板密码';
const KEY = 'Kelvo终端密钥';

const LABELS = [VERSION, PUBLIC_ADDRESS, `${LOCAL_ADDRESS}\\d+`, ACCOUNT, PASSWORD, KEY].join('|');
/**
 * A value may also stand on the line after its label. If another label stands there, the value is missing.
 */
const VALUES = new RegExp(`(${LABELS}):\\s*(?!${LABELS}|${LAST_WORD})(\\S*)`, 'g');
/** Sequences that control a terminal, such as colours. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: that is how they begin.
const ESCAPES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[ -/]*[0-~])/g;

/** Reads the installer's output. Undefined unless the installation has succeeded. */
export function readInstallReport(output: string): InstallReport | undefined {
  const [, said] = output.replace(ESCAPES, '').split(SUCCESS);
  const values = [...(said ?? '').matchAll(VALUES)].map(([, label = '', value = '']) => ({ label, value }));
  const secretKey = values.find(({ label }) => label === KEY);
  if (!secretKey) return undefined;
  const line = (label: string) => `${label}: ${values.find((entry) => entry.label === label)?.value ?? ''}`;
  const local = values.filter(({ label }) => label.startsWith(LOCAL_ADDRESS));
  return {
    lines: [
      line(VERSION),
      line(PUBLIC_ADDRESS),
      ...local.map(({ value }, index) => `${LOCAL_ADDRESS}${index + 1}: ${value}`),
      line(ACCOUNT),
      line(PASSWORD),
    ],
    secretKey: secretKey.value,
  };
}

/** Whether `sudo` was refused or is missing. Its complaint about the name of its own host doesn't matter. */
export function lacksRoot(output: string): boolean {
  return /\bsudo: (?!unable to resolve host)/.test(output);
}
