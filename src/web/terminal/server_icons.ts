import defaultPicture from '../assets/images/linux-default.svg';
import { hasText, t } from '../locales';
import catalogue from './server_icons.json';

/** An icon by which a saved server can be recognised: that of a distribution, a platform or a provider. */
interface ServerIcon {
  /** The name that is stored with a saved server. */
  iconName: string;
  name: string;
  /** The URL of the picture. */
  icon: string;
}

// The pictures stay files of their own instead of going into the script: few of them are ever shown.
const pictures = import.meta.glob<string>('../assets/images/servers/*.svg', {
  eager: true,
  import: 'default',
  query: '?url&no-inline',
});

const toIcons = (names: Record<string, string>): ServerIcon[] =>
  Object.entries(names).map(([iconName, name]) => ({
    iconName,
    name,
    icon: pictures[`../assets/images/servers/${iconName}.svg`] ?? defaultPicture,
  }));

export const distributionIcons = toIcons(catalogue.distributions);
export const cloudIcons = [...toIcons(catalogue.cloudProviders), ...toIcons(catalogue.carrierClouds)];

const byName = new Map([...distributionIcons, ...cloudIcons].map((icon) => [icon.iconName, icon]));

/** Undefined for "server", which means that no icon was chosen, and for unknown names. */
export function findServerIcon(iconName: string): ServerIcon | undefined {
  return byName.get(iconName);
}

/** The picture for a saved server's icon name. */
export function serverIcon(iconName: string): string {
  return findServerIcon(iconName)?.icon ?? defaultPicture;
}

/**
 * The icon's name in the person's language. Most names are the same everywhere, so only a few are translated.
 */
export function serverIconLabel({ iconName, name }: ServerIcon): string {
  const key = iconName.replace(/-([a-z])/g, (_, letter: string) => letter.toUpperCase());
  const path = `terminal.model.form.provider.names.${key}`;
  return hasText(path) ? t(path) : name;
}
