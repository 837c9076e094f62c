const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

/** 1536 gives "1.5 KB". The unit is chosen before rounding, so 1048575 gives "1024.0 KB". */
export function formatByteSize(bytes: number, decimals = 1): string {
  if (bytes === 0) return '0 B';
  let unit = 0;
  while (unit < UNITS.length - 1 && bytes >= 1024 ** (unit + 1)) unit += 1;
  return `${(bytes / 1024 ** unit).toFixed(decimals)} ${UNITS[unit]}`;
}
