import { join } from 'node:path';
import { JsonStore } from '../storage/json_store';
import type { StartupPage } from './startup_preferences';

/**
 * Opens `device-state.json`, which holds what belongs to this machine alone and is never synced. Each of its
 * top-level keys has one owner. If the file can't be read, it is left untouched, and the program runs without
 * it until the next start.
 */
export function loadDeviceStore(userData: string, initialStartupPage: StartupPage): JsonStore | null {
  try {
    return new JsonStore({
      file: join(userData, 'device-state.json'),
      defaults: { directories: [], recentConnections: [], startupPage: initialStartupPage },
    });
  } catch {
    console.error('设备状态无法读取，已保留原文件并停用设备状态写入。');
    return null;
  }
}
