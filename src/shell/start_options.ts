import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';

/** What the command line can ask of one run. */
export interface StartOptions {
  /** Empty when the option came without a folder. */
  userData: string;
  /** Where the browser's debugging port is to listen. */
  inspectPort: number | undefined;
  development: boolean;
  /** Started with the person's session, the first window stays out of the way. */
  hidden: boolean;
}

/** Whatever else stands there is for others, such as an address that the system hands over. */
export function readStartOptions(args: string[]): StartOptions {
  const { values } = parseArgs({
    args,
    options: {
      'data-dir': { type: 'string', default: join(homedir(), '.config', 'kv-term') },
      'inspect-page': { type: 'string' },
      development: { type: 'boolean' },
      hidden: { type: 'boolean' },
    },
    strict: false,
  });
  const folder = values['data-dir'];
  const port = values['inspect-page'];
  return {
    userData: typeof folder === 'string' && folder !== '' ? resolve(folder) : '',
    inspectPort: port === undefined ? undefined : Number(port),
    development: values.development === true,
    hidden: values.hidden === true,
  };
}
