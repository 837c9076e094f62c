import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { Platform } from '../../types/platform';

/** The platform on which the program runs. Some settings have a value for each platform. */
export function requirePlatform(): Platform {
  const { platform } = requireHandle('shell').facts;
  if (platform === 'win32' || platform === 'darwin' || platform === 'linux') return platform;
  throw new Refusal(say('PLATFORM_UNSUPPORTED', { platform }));
}
