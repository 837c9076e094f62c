import defaultPicture from '../assets/images/linux-default.svg';

/** The picture for a saved server's icon name. */
export function serverIcon(_iconName: string): string {
  return defaultPicture;
}
