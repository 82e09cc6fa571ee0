/** Reads the values that drawings write as texts. */
import { attributeOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';

/** The whole number that the text begins with. */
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

/** Shares are written in 100,000ths. */
export function shareAttribute(element: XmlElement | undefined, name: string): number | undefined {
  const value = wholeAttribute(element, name);
  return value === undefined ? undefined : value / 100_000;
}

/** Angles are written in 60,000ths of a degree. */
export function degreesAttribute(element: XmlElement | undefined, name: string): number | undefined {
  const value = wholeAttribute(element, name);
  return value === undefined ? undefined : value / 60_000;
}

export function isOn(text: string | undefined): boolean {
  return text === '1' || text === 'true';
}

/** Undefined when nothing is said. */
export function flagAttribute(element: XmlElement | undefined, name: string): boolean | undefined {
  const value = attributeOf(element, name);
  return value === undefined ? undefined : isOn(value);
}
