import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import type { Platform } from '../../types/platform';

/** The running platform, under whose name some settings keep a value of its own. */
export function requirePlatform(): Platform {
  const { platform } = requireHandle('shell').facts;
  if (platform === 'win32' || platform === 'darwin' || platform === 'linux') return platform;
  throw new Refusal(`不支持的平台: ${platform}`);
}
