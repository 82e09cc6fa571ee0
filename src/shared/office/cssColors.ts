/** Converts the colors of sheets to the notation of Excel. Returns undefined for all other notations, including color names. */
export function argbFromCss(text: unknown): string | undefined {
  const color = typeof text === 'string' ? text.trim() : '';
  const [, six, three] = /^#(?:([0-9a-f]{6})|([0-9a-f]{3}))$/i.exec(color) ?? [];
  if (six) return `FF${six.toUpperCase()}`;
  if (three) return `FF${three.replace(/./g, '$&$&').toUpperCase()}`;
  const channels = /^rgba?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)\s*[,)]/.exec(color)?.slice(1);
  const digits = channels?.map((channel) => Math.min(255, Number(channel)).toString(16).padStart(2, '0'));
  return digits && `FF${digits.join('').toUpperCase()}`;
}
