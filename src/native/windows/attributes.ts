import { attributes } from './system_calls';

/** Never run. One that can't be read doesn't keep the others. */
export function windowsAttributes(paths: string[]): (number | string)[] {
  return paths.map((path) => {
    try {
      return attributes(path);
    } catch (error) {
      return (error as { code: string }).code;
    }
  });
}
