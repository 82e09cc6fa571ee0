/** Parses attribute values. */
import { attributeOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';

/** Parses the integer at the start of the text. */
export function wholeNumber(text: string | undefined): number | undefined {
  const number = Number.parseInt(text ?? '', 10);
  return Number.isSafeInteger(number) ? number : undefined;
}

export function decimalNumber(text: string | undefined): number | undefined {
  const number = Number.parseFloat(text ?? '');
  return Number.isFinite(number) ? number : undefined;
}

export function wholeAttribute(element: XmlElement | undefined, name: string): number | undefined {
  return wholeNumber(attributeOf(element, name));
}

/** Returns a fraction. Files contain 100,000ths, or "50%" in the strict format. */
export function fractionAttribute(element: XmlElement | undefined, name: string): number | undefined {
  return dividedAttribute(element, name, { thousandths: 100_000, percents: 100 });
}

/** The same as a percentage. */
export function percentAttribute(element: XmlElement | undefined, name: string): number | undefined {
  return dividedAttribute(element, name, { thousandths: 1000, percents: 1 });
}

function dividedAttribute(
  element: XmlElement | undefined,
  name: string,
  { thousandths, percents }: { thousandths: number; percents: number },
): number | undefined {
  const text = attributeOf(element, name);
  if (text?.trimEnd().endsWith('%')) return (decimalNumber(text) ?? 0) / percents;
  const value = wholeNumber(text);
  return value === undefined ? undefined : value / thousandths;
}

/** Returns degrees. Files contain 60,000ths of a degree. */
export function degreesAttribute(element: XmlElement | undefined, name: string): number | undefined {
  const value = wholeAttribute(element, name);
  return value === undefined ? undefined : value / 60_000;
}

export function isOn(text: string | undefined): boolean {
  return text === '1' || text === 'true';
}

/** Returns undefined if the attribute is missing. */
export function flagAttribute(element: XmlElement | undefined, name: string): boolean | undefined {
  const value = attributeOf(element, name);
  return value === undefined ? undefined : isOn(value);
}
