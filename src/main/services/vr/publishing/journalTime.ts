import { z } from 'zod';

/** UTC with up to six digits of a second: servers write microseconds. The day and the hour must exist. */
export const journalTime = z.string().refine((text) => {
  const [, seconds, fraction = ''] = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)(?:\.(\d{1,6}))?Z$/.exec(text) ?? [];
  const time = new Date(text);
  const isReal = seconds !== undefined && !Number.isNaN(time.getTime());
  return isReal && time.toISOString() === `${seconds}.${fraction.slice(0, 3).padEnd(3, '0')}Z`;
});
