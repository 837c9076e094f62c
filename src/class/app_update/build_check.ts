/**
 * A program of its own: ends well if this build can run on this system. Its compiled packages fail where the system,
 * or the Node that starts it, is not the one that they were made for.
 */
import Database from 'better-sqlite3';
import koffi from 'koffi';
import { loadNativeModule } from '../local_terminal/pty/native_module';

new Database(':memory:').close();
koffi.sizeof('int');
if (process.platform !== 'win32') loadNativeModule('pty');
