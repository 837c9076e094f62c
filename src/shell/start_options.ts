import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';

/** The options of a start that the command line can give. */
export interface StartOptions {
  /** The data folder; empty when the option came without one. */
  userData: string;
  /** The port for the browser's debugging interface. */
  inspectPort: number | undefined;
  development: boolean;
  /** The first window starts minimised, as when the program starts with the person's session. */
  hidden: boolean;
}

/** Reads the options. Unknown arguments are ignored, such as an address that the system hands over. */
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
