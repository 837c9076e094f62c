/** Converts the times of the automatic sync between what a person chooses and the scheduler's format. */

/** The types that a person can choose. `ND` (every few days) only comes from settings of earlier releases. */
export const TIME_TYPES = ['D', 'H', 'NH', 'NM', 'W', 'M'] as const;
export type TimeType = (typeof TIME_TYPES)[number] | 'ND';

/** The type by its name. One that this version doesn't know counts as daily. */
export function toTimeType(type: string): TimeType {
  return [...TIME_TYPES, 'ND' as const].find((known) => known === type) ?? 'D';
}

/** The values of the form's fields. An empty field is an empty text. */
export interface TimeValues {
  day: number | '';
  /** The day of the week, from Monday (1) to Sunday (7). */
  week: number;
  hour: number | '';
  minute: number | '';
}
export type CheckedField = 'day' | 'hour' | 'minute';

export const FIRST_VALUES: Readonly<TimeValues> = { day: 1, week: 1, hour: 1, minute: 30 };

const hasDay = (type: TimeType) => type === 'ND' || type === 'M';
const hasHour = (type: TimeType) => type !== 'H' && type !== 'NM';

export function fieldsOf(type: TimeType): CheckedField[] {
  return [...(hasDay(type) ? ['day' as const] : []), ...(hasHour(type) ? ['hour' as const] : []), 'minute'];
}

/** The scheduler's expression: minute, hour, day of the month, month and day of the week. */
export function writeTimes(type: TimeType, { day, week, hour, minute }: TimeValues): string {
  const times = {
    D: [minute, hour, '*', '*', '*'],
    H: [minute, '*', '*', '*', '*'],
    NH: [minute, `*/${hour}`, '*', '*', '*'],
    NM: [`*/${minute}`, '*', '*', '*', '*'],
    W: [minute, hour, '*', '*', week],
    M: [minute, hour, day, '*', '*'],
    ND: [minute, hour, `*/${day}`, '*', '*'],
  };
  return times[type].join(' ');
}

/** The values that an expression sets, without all others. */
export function readTimes(expression: string): Partial<TimeValues> {
  const [minute, hour, day, , week] = expression.split(' ').map(readField);
  const all = { minute, hour, day, week };
  return Object.fromEntries(Object.entries(all).filter(([, value]) => value !== undefined));
}

function readField(field: string): number | undefined {
  if (field[1] === '/') return Number(field.slice(2)) || undefined;
  return field !== '' && Number.isFinite(Number(field)) ? Number(field) : undefined;
}

/**
 * Checks the fields and marks the first wrong one. Fields after it keep their marks. True when nothing is
 * wrong.
 */
export function checkTimes(
  type: TimeType,
  { day, hour, minute }: TimeValues,
  wrong: Record<CheckedField, boolean>,
): boolean {
  const checks = [
    ['day', isWithin(day, 1, 31)],
    ['hour', isWithin(hour, 0, 23)],
    ['minute', isWithin(minute, 0, 59)],
    ['hour', type !== 'NH' || hour !== 0],
  ] as const;
  for (const [field, isRight] of checks) {
    wrong[field] = !isRight;
    if (!isRight) return false;
  }
  return true;
}

function isWithin(value: number | '', least: number, most: number): boolean {
  return Number.isInteger(value) && Number(value) >= least && Number(value) <= most;
}
