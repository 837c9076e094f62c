import defaultPicture from '../assets/images/linux-default.svg';
import { hasText, t } from '../locales';
import catalogue from './server_icons.json';

/** What a saved server can be recognised by: a distribution, a platform or a provider. */
interface ServerIcon {
  /** What a saved server holds. */
  iconName: string;
  name: string;
  /** The picture's address. */
  icon: string;
}

// As files, not inside the script: few of them are ever shown.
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

/** Nothing for "server", which stands for no choice, and for names that the catalogue doesn't know. */
export function findServerIcon(iconName: string): ServerIcon | undefined {
  return byName.get(iconName);
}

/** The picture for a saved server's icon name. */
export function serverIcon(iconName: string): string {
  return findServerIcon(iconName)?.icon ?? defaultPicture;
}

/** Most names are the same in every language. */
export function serverIconLabel({ iconName, name }: ServerIcon): string {
  const key = iconName.replace(/-([a-z])/g, (_, letter: string) => letter.toUpperCase());
  const path = `terminal.model.form.provider.names.${key}`;
  return hasText(path) ? t(path) : name;
}
