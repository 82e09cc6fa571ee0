/** The year, the month's name and the day, on request with the time. "-" for what is no date. */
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
