/** Formats a date with the name of the month, optionally with the time. Returns "-" for an invalid date. */
export function formatOrganizationDate(
  date: string | null | undefined,
  screenLanguage: string,
  showsTime = false,
): string {
  const time = date ? Date.parse(date) : Number.NaN;
  if (Number.isNaN(time)) return '-';
  return new Intl.DateTimeFormat(screenLanguage.startsWith('ko') ? 'ko-KR' : 'en-US', {
    year: 'numeric',
    month: 'long',
    day: 'numeric',
    ...(showsTime && { hour: 'numeric', minute: '2-digit' }),
  }).format(time);
}
