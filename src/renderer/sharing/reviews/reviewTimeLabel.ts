import type { TFunction } from 'i18next';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** Returns the time since a comment was written, or the date after two days. */
export function reviewTimeLabel(
  isoTime: string,
  { now, t, language }: { now: number; t: TFunction<'tools'>; language: string },
): string {
  const time = Date.parse(isoTime);
  if (Number.isNaN(time)) return '—';
  const age = now - time;
  if (age < MINUTE) return t('project.review.time.justNow');
  if (age < HOUR) return t('project.review.time.minutes', { count: Math.floor(age / MINUTE) });
  if (age < DAY) return t('project.review.time.hours', { count: Math.floor(age / HOUR) });
  if (age < 2 * DAY) return t('project.review.time.yesterday');
  return new Intl.DateTimeFormat(language, { dateStyle: 'short' }).format(time);
}
