type Picture = [path: string, address: string];

// The pictures are files of their own and not in the script, since menus are seldom open when the first
// screen is drawn.
const vector = import.meta.glob<string>('../assets/images/*.svg', {
  eager: true,
  import: 'default',
  query: '?url&no-inline',
});
const raster = import.meta.glob<string>('../assets/images/*.png', {
  eager: true,
  import: 'default',
  query: '?url&no-inline',
});

/** All pictures of the page. Names include the extension, since some exist as two different pictures. */
export const AssetImageMap: { vector: Picture[]; raster: Picture[] } = {
  vector: Object.entries(vector),
  raster: Object.entries(raster),
};

const pictures = [...AssetImageMap.vector, ...AssetImageMap.raster];

/** The address of a picture by its file name ("icon-copy.png"); empty for an unknown one. */
export function assetImageUrl(name: string): string {
  return pictures.find(([path]) => path.endsWith(`/${name}`))?.[1] ?? '';
}

const FILE_ICONS = new Map([
  ['png', 'image.svg'],
  ['jpg', 'image.svg'],
  ['jpeg', 'image.svg'],
  ['zip', 'package.svg'],
  ['rar', 'package.svg'],
  ['gz', 'package.svg'],
]);

/** The picture for a file with that name. Folders always show "dir.svg". */
export function fileIconByExtension(fileName: string): string {
  const extension = fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase();
  return assetImageUrl(FILE_ICONS.get(extension) ?? 'file.svg');
}
