/*
 * Chooses the dialogs by platform: scripted ones on macOS and Windows, and `LinuxDialogs` on every
 * other platform, all started through `run`.
 */
import { type RunTool, runTool } from '../tools';
import { LinuxDialogs } from './linux';
import { macosDialogs, windowsDialogs } from './scripted';
import type { Dialogs } from './types';

export function systemDialogs(platform: NodeJS.Platform = process.platform, run: RunTool = runTool): Dialogs {
  if (platform === 'darwin') return macosDialogs(run);
  if (platform === 'win32') return windowsDialogs(run);
  return new LinuxDialogs(run);
}
