// npm start: brings everything up to date, then starts the program as an installed one starts.
import { startProgram } from './commands.mjs';
import { prepare } from './setup.mjs';

await prepare({ isTried: true });
startProgram(process.argv.slice(2));
