import anthropic from '@lobehub/icons-static-svg/icons/anthropic.svg';
import deepseek from '@lobehub/icons-static-svg/icons/deepseek-color.svg';
import google from '@lobehub/icons-static-svg/icons/gemini-color.svg';
import moonshot from '@lobehub/icons-static-svg/icons/kimi-color.svg';
import openai from '@lobehub/icons-static-svg/icons/openai.svg';
import alibaba from '@lobehub/icons-static-svg/icons/qwen-color.svg';
import zhipu from '@lobehub/icons-static-svg/icons/zhipu-color.svg';
import kvai from '../assets/images/logo.svg';

/** The vendor name of the provider that comes with the cloud account. */
export const ACCOUNT_VENDOR = 'kvai';

const LOGOS = new Map([
  ['deepseek', deepseek],
  ['openai', openai],
  ['anthropic', anthropic],
  ['google', google],
  ['alibaba', alibaba],
  ['moonshot', moonshot],
  ['zhipu', zhipu],
  [ACCOUNT_VENDOR, kvai],
]);

/** The vendors for which a person can have a key, in the order of the tiles. */
export const BRAND_VENDORS = [...LOGOS.keys()].filter((vendor) => vendor !== ACCOUNT_VENDOR);

/** An icon that begins with this is a vendor's logo. Any other icon is the address of a picture. */
const BUILTIN = 'builtin:';

export const builtinIcon = (vendor: string) => BUILTIN + vendor;

export interface ProviderMark {
  vendor: string;
  icon: string;
  source: string;
  name: string;
}

/**
 * The address of a provider's picture. Without an icon, only the vendor's own service has the vendor's logo;
 * a gateway doesn't.
 */
export function providerPicture({ vendor, icon, source }: ProviderMark): string | undefined {
  if (icon.startsWith(BUILTIN)) return LOGOS.get(icon.slice(BUILTIN.length));
  if (icon) return icon;
  return source === 'official' ? LOGOS.get(vendor) : undefined;
}
