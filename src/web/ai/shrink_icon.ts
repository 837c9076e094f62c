const TYPES = ['image/png', 'image/jpeg', 'image/webp'];
const LARGEST_FILE = 5 * 1024 * 1024;
/** The width and height of an icon in pixels, which is twice as much as is ever shown. */
const SIDE = 128;
const QUALITY = 0.86;
/** The greatest length of an icon in characters, since it is synced to other devices with its provider. */
const LONGEST_ICON = 256 * 1024;

export const ICON_TYPES = TYPES.join();

export const isIconFile = ({ type, size }: File) => TYPES.includes(type) && size <= LARGEST_FILE;

/** Makes a small square icon of a picture, as a data address. Throws if the file is no picture. */
export async function shrinkIcon(file: File): Promise<string> {
  const picture = await createImageBitmap(file);
  const canvas = document.createElement('canvas');
  canvas.width = SIDE;
  canvas.height = SIDE;
  const scale = Math.min(SIDE / picture.width, SIDE / picture.height);
  const width = Math.max(1, Math.round(picture.width * scale));
  const height = Math.max(1, Math.round(picture.height * scale));
  canvas.getContext('2d')?.drawImage(picture, (SIDE - width) / 2, (SIDE - height) / 2, width, height);
  picture.close();
  const address = canvas.toDataURL('image/webp', QUALITY);
  if (address.length > LONGEST_ICON) throw new Error('The icon is too large.');
  return address;
}
