/**
 * Decodes a picture for the window manager, which the main process can't: for each size its width,
 * its height and its pixels.
 */
export async function drawIcon(picture: string, sizes: number[]): Promise<number[]> {
  const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${picture}`)).blob());
  return sizes.flatMap((size) => {
    const canvas = new OffscreenCanvas(size, size).getContext('2d');
    canvas?.drawImage(image, 0, 0, size, size);
    const pixels = canvas?.getImageData(0, 0, size, size).data ?? [];
    const icon = [size, size];
    for (let at = 0; at < pixels.length; at += 4) {
      const [red = 0, green = 0, blue = 0, alpha = 0] = pixels.slice(at, at + 4);
      icon.push(((alpha << 24) | (red << 16) | (green << 8) | blue) >>> 0);
    }
    return icon;
  });
}
