import { z } from 'zod';

/** A UTC time with up to six decimal places, because servers send microseconds. The date and time must exist. */
export const journalTime = z.string().refine((text) => {
  const [, seconds, fraction = ''] = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)(?:\.(\d{1,6}))?Z$/.exec(text) ?? [];
  const time = new Date(text);
  const isReal = seconds !== undefined && !Number.isNaN(time.getTime());
  return isReal && time.toISOString() === `${seconds}.${fraction.slice(0, 3).padEnd(3, '0')}Z`;
});
