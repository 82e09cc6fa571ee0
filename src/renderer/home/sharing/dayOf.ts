const formats = new Map<string, Intl.DateTimeFormat>();

/** "1월 2일", "Jan 2". */
export function dayOf(time: string, language: string): string {
  const format = formats.get(language) ?? new Intl.DateTimeFormat(language, { month: 'short', day: 'numeric' });
  formats.set(language, format);
  return format.format(Date.parse(time));
}
