/** Formats cell values for the preview image of a sheet. Only common number formats are supported. */

const MAX_CELL_CHARS = 200;
const DAY_MS = 86_400_000;
/** The serial number of 1970-01-01 in Excel. */
const UNIX_EPOCH_DAY = 25_569;

export function cellText(value: unknown, numberFormat?: string): string {
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  if (typeof value === 'number' && Number.isFinite(value)) return formatNumber(value, numberFormat);
  return typeof value === 'string' ? value.slice(0, MAX_CELL_CHARS).toWellFormed() : '';
}

export function formatNumber(value: number, numberFormat = 'General'): string {
  if (isHiddenByFormat(value, numberFormat)) return '';
  const [section = ''] = numberFormat.split(';');
  const format = section.replace(/"[^"]*"|\[[^\]]*\]|\\./g, '');
  if (/\[h+\]/i.test(section)) return elapsedTime(value);
  const { before, after } = textsAround(section);
  const withTexts = (number: string) => {
    const sign = number.startsWith('-') ? '-' : '';
    return `${sign}${before}${number.slice(sign.length)}${after}`;
  };
  if (/^\s*(?:general|@)?\s*$/i.test(format)) return withTexts(generalText(value));
  if (/[ymdhs]|aaa/i.test(format)) return formatDate(value, format);
  // "0.0#" shows one decimal, and a second one only if it isn't 0.
  const [, decimals = '', optional = ''] = /\.(?=[0#?])(0*)([#?]*)/.exec(format) ?? [];
  const percent = format.includes('%');
  const number = new Intl.NumberFormat('en-US', {
    // Codes such as 00012 keep their zeros.
    minimumIntegerDigits: Math.min(Math.max(format.split('.')[0]?.match(/0/g)?.length ?? 0, 1), 21),
    minimumFractionDigits: decimals.length,
    maximumFractionDigits: decimals.length + optional.length,
    useGrouping: format.includes(','),
    signDisplay: 'negative',
  }).format((percent ? value * 100 : value) / divisorOf(format));
  return withTexts(`${number}${percent ? '%' : ''}`);
}

/** An empty section hides its numbers: ";;;" hides all, and "0;-0;" hides zeros. */
export function isHiddenByFormat(value: number, numberFormat: string): boolean {
  const [positive = '', negative = positive, zero = positive] = numberFormat.split(';');
  const section = value < 0 ? negative : value === 0 ? zero : positive;
  return numberFormat.includes(';') && section.replaceAll('""', '').trim() === '';
}

/** Each comma behind the digits of a format divides by 1000, for amounts in thousands or millions. */
export function divisorOf(format: string): number {
  return 1_000 ** (/[0#?](,+)(?![0#?,])/.exec(format)?.[1]?.length ?? 0);
}

/** Rounds errors such as 0.30000000000000004, but never the digits before the point. */
function generalText(value: number): string {
  const digits = Math.trunc(Math.abs(value)).toString().length;
  return String(Number.isInteger(value) ? value : Number(value.toPrecision(Math.max(10, digits))));
}

/** The parts of a format: quoted text, an escaped letter, [$€-407], a currency, spacing, other brackets, and the number. */
const FORMAT_PARTS = /"([^"]*)"|\\(.)|\[\$([^\]-]*)[^\]]*\]|([₩$€£¥])|[_*].|\[[^\]]*\]|([#0?@]|General)/gi;

/** Returns the currency or unit that a number format writes beside the number. */
function textsAround(section: string): { before: string; after: string } {
  const texts = { before: '', after: '' };
  let side: keyof typeof texts = 'before';
  for (const [, quoted, escaped, bracketed, symbol, number] of section.matchAll(FORMAT_PARTS)) {
    if (number) side = 'after';
    texts[side] += quoted ?? escaped ?? bracketed ?? symbol ?? '';
  }
  return texts;
}

export function formatDate(serial: number, format: string): string {
  const moment = new Date(Math.round((serial - UNIX_EPOCH_DAY) * DAY_MS));
  if (Number.isNaN(moment.getTime())) return String(serial);
  const [date = '', time = ''] = moment.toISOString().split('T');
  // Next to hours or seconds, "m" means minutes.
  const hasDate = /[yd]/i.test(format) || /m/i.test(format.replace(/am\/pm|h+[: ]*m+|m+[: ]*s+/gi, ''));
  const hasTime = /[hs]/i.test(format);
  const shownTime = time.slice(0, 5);
  if (hasDate && hasTime) return `${date} ${shownTime}`;
  return hasTime ? shownTime : date;
}

/** Returns hours and minutes, also for more than a day: 1.25 is "30:00". */
function elapsedTime(days: number): string {
  const minutes = Math.trunc(Math.round(Math.abs(days) * 86_400) / 60);
  return `${days < 0 ? '-' : ''}${Math.trunc(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`;
}
