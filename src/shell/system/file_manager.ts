import { dirname, win32 } from 'node:path';
import { addressOfPath } from '../../common/file_address';
import { openWithSystem } from './default_programs';
import { type RunTool, runTool } from './tools';

/** Shows a file or folder in the system's file manager. */
export async function showInFileManager(
  path: string,
  platform: NodeJS.Platform = process.platform,
  run: RunTool = runTool,
): Promise<void> {
  if (platform === 'darwin') await run('open', ['-R', path]);
  else if (platform === 'win32') await showInExplorer(path, run);
  // If no file manager answers on the bus, the folder is opened without selecting the item.
  else if (!(await askFileManager(path))) await openWithSystem(dirname(path), platform, run);
}

/** Explorer reports a failure even when it has shown the item, so only a missing program counts as one. */
async function showInExplorer(path: string, run: RunTool): Promise<void> {
  const explorer = win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'explorer.exe');
  await run(explorer, [`/select,${path}`]).catch((error) => {
    if (error.isMissing) throw error;
  });
}

async function askFileManager(path: string): Promise<boolean> {
  const { callBus, openSessionBus } = await import('./session_bus');
  const bus = await openSessionBus().catch(() => null);
  if (!bus) return false;
  try {
    await callBus(bus, {
      destination: 'org.freedesktop.FileManager1',
      path: '/org/freedesktop/FileManager1',
      interface: 'org.freedesktop.FileManager1',
      member: 'ShowItems',
      signature: 'ass',
      body: [[addressOfPath(path)], ''],
    });
    return true;
  } catch {
    return false;
  } finally {
    bus.disconnect();
  }
}
