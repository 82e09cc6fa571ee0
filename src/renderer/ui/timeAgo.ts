const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** `Intl.RelativeTimeFormat` would only say "now". */
const JUST_NOW: Readonly<Record<string, string>> = { ko: '방금', en: 'just now' };

/** Returns "just now", "3 hours ago" or "yesterday", and the date if it was more than a week ago. */
export function timeAgo(time: number, language: string, now: number = Date.now()): string {
  const { relative, day, dayAndYear } = formatsOf(language);
  const past = Math.max(0, now - time);
  if (past < MINUTE) return JUST_NOW[language] ?? relative.format(0, 'second');
  if (past < HOUR) return relative.format(-Math.floor(past / MINUTE), 'minute');
  if (past < DAY) return relative.format(-Math.floor(past / HOUR), 'hour');
  // Something from Monday noon is not from "yesterday" on Wednesday morning. Days with a clock change are rounded.
  const days = Math.round((midnightBefore(now) - midnightBefore(time)) / DAY);
  if (days < 7) return relative.format(-Math.max(1, days), 'day');
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear();
  return (isThisYear ? day : dayAndYear).format(time);
}

/** Returns the date as "1월 2일" or "Jan 2", with the year if it is an earlier one. */
export function dayOf(time: string, language: string): string {
  const { day, dayAndYear } = formatsOf(language);
  const date = new Date(time);
  return (date.getFullYear() < new Date().getFullYear() ? dayAndYear : day).format(date);
}

/**
 * Returns the end of a period as "1월 2일 14:30". With the date alone, a link would seem to work until midnight, and the
 * client who opens it in the afternoon would find it expired.
 */
export function deadlineOf(time: string, language: string): string {
  return `${dayOf(time, language)} ${formatsOf(language).clock.format(new Date(time))}`;
}

/** Returns the date with the year and the time. The "medium" time has seconds. */
export function timeText(time: string | number, language: string, timeStyle: 'short' | 'medium' = 'short'): string {
  return new Intl.DateTimeFormat(language, { dateStyle: 'medium', timeStyle }).format(new Date(time));
}

function midnightBefore(time: number): number {
  return new Date(time).setHours(0, 0, 0, 0);
}

interface Formats {
  relative: Intl.RelativeTimeFormat;
  day: Intl.DateTimeFormat;
  dayAndYear: Intl.DateTimeFormat;
  clock: Intl.DateTimeFormat;
}

/** Cached, because creating a formatter takes longer than rendering a whole row of a list. */
const formats = new Map<string, Formats>();

function formatsOf(language: string): Formats {
  const known = formats.get(language);
  if (known) return known;
  const made = {
    relative: new Intl.RelativeTimeFormat(language, { numeric: 'auto' }),
    day: new Intl.DateTimeFormat(language, { month: 'short', day: 'numeric' }),
    dayAndYear: new Intl.DateTimeFormat(language, { year: 'numeric', month: 'short', day: 'numeric' }),
    clock: new Intl.DateTimeFormat(language, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' }),
  };
  formats.set(language, made);
  return made;
}
