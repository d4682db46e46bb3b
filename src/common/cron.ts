/** Schedules as texts of five fields: minute, hour, day of the month, month, day of the week. */

/** The values that each field allows; Sunday is 0. */
export type Cron = Readonly<
  Record<'minute' | 'hour' | 'day' | 'month' | 'weekday', ReadonlySet<number>>
>;

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
const WEEKDAYS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'];

/** Null for a text that is no schedule, which then never fires. */
export function parseCron(text: string): Cron | null {
  const [minutes, hours, days, months, weekdays, ...rest] = text.trim().split(/\s+/);
  if (!minutes || !hours || !days || !months || !weekdays || rest.length > 0) return null;
  const minute = valuesOf(minutes, 0, 59);
  const hour = valuesOf(hours, 0, 23);
  const day = valuesOf(days, 1, 31);
  const month = valuesOf(withNumbers(months, MONTHS, 1), 1, 12);
  // Sunday is also the seventh.
  const weekday = valuesOf(withNumbers(weekdays, WEEKDAYS, 0), 0, 7)?.map((value) => value % 7);
  if (!minute || !hour || !day || !month || !weekday) return null;
  return {
    minute: new Set(minute),
    hour: new Set(hour),
    day: new Set(day),
    month: new Set(month),
    weekday: new Set(weekday),
  };
}

const withNumbers = (field: string, names: readonly string[], first: number) =>
  field.replace(/\b[a-z]{3}\b/gi, (name) => {
    const place = names.indexOf(name.toLowerCase());
    return place < 0 ? name : String(place + first);
  });

/** Of numbers, lists ("1,3"), ranges ("1-5") and steps ("0-30/10"). */
function valuesOf(field: string, least: number, most: number): number[] | null {
  const values: number[] = [];
  for (const part of field.split(',')) {
    const found = /^(?:\*|(\d+)(?:-(\d+))?)(?:\/(\d+))?$/.exec(part);
    if (!found) return null;
    const [, first, last, every] = found;
    const from = Number(first ?? least);
    const to = Number(last ?? (first && !every ? first : most));
    const step = Number(every ?? 1);
    if (from < least || to > most || from > to || step === 0) return null;
    for (let value = from; value <= to; value += step) values.push(value);
  }
  return values;
}
