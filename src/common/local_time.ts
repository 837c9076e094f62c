const pad = (value: number, length = 2) => String(value).padStart(length, '0');

/** The local time as "YYYY-MM-DD HH:mm:ss". Such times can be compared as text. */
export function localTime(date = new Date()): string {
  const day = [pad(date.getFullYear(), 4), pad(date.getMonth() + 1), pad(date.getDate())].join('-');
  return `${day} ${[date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => pad(part)).join(':')}`;
}
