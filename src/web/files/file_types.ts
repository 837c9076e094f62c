/** Extensions of files that hold no text. */
const BINARY = new Set(
  (
    'exe dll so zip rar 7z tgz gz mp3 mp4 avi mov flv wav jpg jpeg png gif ico db sqlite mdb ' +
    'doc docx pdf ppt pptx xls xlsx sys bin img iso class o obj pyc'
  ).split(' '),
);
const IMAGES = new Set(['jpg', 'jpeg', 'png', 'gif', 'ico']);

/** A path's extension in lower case, without the dot; empty when its last part has none. */
export function fileSuffix(path: string): string {
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  return name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : '';
}

/** A name without its extension; one that begins with its only dot has none. */
export function stemOf(name: string): string {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(0, dot) : name;
}

/** Whether a file opens in the text editor. */
export function isEditableFile(name: string): boolean {
  return !BINARY.has(fileSuffix(name));
}

/** Whether a file that is no text opens as a picture. */
export function isImageFile(name: string): boolean {
  return IMAGES.has(fileSuffix(name));
}
