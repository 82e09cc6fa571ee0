/** Returns numbers as numbers, also with commas: sums leave out an amount that is stored as the text "1,200,000". */
export function typedValue(text: string): string | number {
  const plain = text.trim().replace(/(?<=\d),(?=\d{3}(?!\d))/g, '');
  return /^[-+]?(\d+\.?\d*|\.\d+)$/.test(plain) ? Number(plain) : text;
}
