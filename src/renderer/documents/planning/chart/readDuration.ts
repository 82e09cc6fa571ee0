/** Days need no unit. */
const DURATION = /^(\d+(?:\.\d+)?)\s*(?:일간?|days?|d|(주일?|weeks?|w))?$/i;
const MAX_DAYS = 3_650;

/** Reads a text such as "5", "5일" or "2 weeks". Returns the number of days, or null for other texts. */
export function readDuration(text: string): number | null {
  const [, number, weeks] = DURATION.exec(text.normalize('NFKC').trim()) ?? [];
  const days = Math.round(Number(number) * (weeks ? 7 : 1));
  return days >= 1 && days <= MAX_DAYS ? days : null;
}

/** A number without a unit can be anything, and "3D" isn't a duration. */
export const hasUnit = (text: string) => /[가-힣]|[a-z]{2}/i.test(text) && readDuration(text) !== null;
