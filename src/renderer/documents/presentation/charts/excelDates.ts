/** Formats Excel date serials. */

const DAY = 86_400_000;
/** Days between the epoch of each date system and 1970. */
const EPOCH_1900 = 25_569;
const EPOCH_1904 = 24_107;

const MONTHS = [
  ...['January', 'February', 'March', 'April', 'May', 'June', 'July'],
  ...['August', 'September', 'October', 'November', 'December'],
];

const FIELD = /y{3,4}|yy|m{3,4}|mm|dd|(?<![a-z])[md](?![a-z])/gi;

export function isDateFormat(format: string): boolean {
  return /[ymd]/i.test(format) && !/[#0?]/.test(format);
}

/** Returns undefined if the number is out of range. */
export function formatExcelDate(serial: number, format: string, is1904 = false): string | undefined {
  const date = new Date((serial - (is1904 ? EPOCH_1904 : EPOCH_1900)) * DAY);
  if (Number.isNaN(date.getTime())) return undefined;
  const year = String(date.getUTCFullYear());
  const month = date.getUTCMonth();
  const day = String(date.getUTCDate());
  const fields: Readonly<Record<string, string>> = {
    yyyy: year,
    yyy: year,
    yy: year.slice(-2),
    mmmm: MONTHS[month] ?? '',
    mmm: MONTHS[month]?.slice(0, 3) ?? '',
    mm: String(month + 1).padStart(2, '0'),
    m: String(month + 1),
    dd: day.padStart(2, '0'),
    d: day,
  };
  return plainFormat(format).replace(FIELD, (field) => fields[field.toLowerCase()] ?? field);
}

/** Removes the locale prefix, quotes and the section for texts from the format. */
function plainFormat(format: string): string {
  return format
    .replace(/\[[^\]]*\]/g, '')
    .replace(/;.*$/s, '')
    .replace(/[\\"]/g, '');
}
