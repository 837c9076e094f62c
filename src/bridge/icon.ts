/**
 * Decodes a picture for the window manager, which the main process can't do. Gives the width, the height and
 * the pixels for each size.
 */
export async function drawIcon(picture: string, sizes: number[]): Promise<number[]> {
  const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${picture}`)).blob());
  return sizes.flatMap((size) => {
    const canvas = new OffscreenCanvas(size, size).getContext('2d', { willReadFrequently: true });
    canvas?.drawImage(image, 0, 0, size, size);
    const { buffer } = canvas?.getImageData(0, 0, size, size).data ?? new Uint8ClampedArray();
    const pixels = new DataView(buffer);
    const icon = [size, size];
    // The pixels are in the order red, green, blue, alpha. The window manager wants alpha first.
    for (let at = 0; at < buffer.byteLength; at += 4)
      icon.push(((pixels.getUint8(at + 3) << 24) | (pixels.getUint32(at) >>> 8)) >>> 0);
    return icon;
  });
}
