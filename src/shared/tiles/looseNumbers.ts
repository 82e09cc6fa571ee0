/** A finite number out of loosely typed settings. Texts, flags and null count as forms do; null stands for no number. */
export function readNumber(value: unknown): number | null {
  const isReadable = value === null || ['number', 'string', 'boolean'].includes(typeof value);
  const number = isReadable ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : null;
}
