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
  const [section = ''] = numberFormat.split(';');
  const format = section.replace(/"[^"]*"|\[[^\]]*\]|\\./g, '');
  if (!format.trim() || /^\s*general\s*$/i.test(format))
    return String(Number.isInteger(value) ? value : Number(value.toPrecision(10)));
  if (/[ymdhs]/i.test(format)) return formatDate(value, format);
  const decimals = /\.(0+)/.exec(format)?.[1]?.length ?? 0;
  const percent = format.includes('%');
  // Each comma behind the digits divides by 1000, for amounts in thousands.
  const scale = 1_000 ** (/[0#?](,+)(?![0#?,])/.exec(format)?.[1]?.length ?? 0);
  const number = new Intl.NumberFormat('en-US', {
    minimumFractionDigits: decimals,
    maximumFractionDigits: decimals,
    useGrouping: format.includes(','),
  }).format((percent ? value * 100 : value) / scale);
  const { before, after } = textsAround(section);
  const sign = number.startsWith('-') ? '-' : '';
  return `${sign}${before}${number.slice(sign.length)}${percent ? '%' : ''}${after}`;
}

/** The parts of a format: quoted text, an escaped letter, [$€-407], a currency, spacing, other brackets, and digits. */
const FORMAT_PARTS = /"([^"]*)"|\\(.)|\[\$([^\]-]*)[^\]]*\]|([₩$€£¥])|[_*].|\[[^\]]*\]|([#0?])/g;

/** Returns the currency or unit that a number format writes beside the number. */
function textsAround(section: string): { before: string; after: string } {
  const texts = { before: '', after: '' };
  let side: keyof typeof texts = 'before';
  for (const [, quoted, escaped, bracketed, symbol, digit] of section.matchAll(FORMAT_PARTS)) {
    if (digit) side = 'after';
    texts[side] += quoted ?? escaped ?? bracketed ?? symbol ?? '';
  }
  return texts;
}

export function formatDate(serial: number, format: string): string {
  const moment = new Date(Math.round((serial - UNIX_EPOCH_DAY) * DAY_MS));
  if (Number.isNaN(moment.getTime())) return String(serial);
  const [date = '', time = ''] = moment.toISOString().split('T');
  // Next to hours or seconds, "m" means minutes.
  const hasDate = /[yd]/i.test(format) || /m/i.test(format.replace(/h+:?m+|m+:?s+/gi, ''));
  const hasTime = /[hs]/i.test(format);
  const shownTime = time.slice(0, 5);
  if (hasDate && hasTime) return `${date} ${shownTime}`;
  return hasTime ? shownTime : date;
}
