/** Dates as spreadsheets keep them: a number of days, and a format to show it in. */

const DAY = 86_400_000;
/** The days from the start of each system to 1970. */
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

/** Undefined for a number beyond all dates. */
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

/** Without the language in front, the marks around literal text and the part that is for texts. */
function plainFormat(format: string): string {
  return format
    .replace(/\[[^\]]*\]/g, '')
    .replace(/;.*$/s, '')
    .replace(/[\\"]/g, '');
}
