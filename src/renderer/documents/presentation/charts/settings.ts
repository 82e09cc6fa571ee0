/** Most chart settings are elements with only a `val` attribute. */
import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { isOn, wholeNumber } from '../drawing/numbers.ts';

export function settingOf(parent: XmlElement | undefined, name: string): string | undefined {
  return attributeOf(childOf(parent, name), 'val');
}

export function isSet(parent: XmlElement | undefined, name: string): boolean {
  return isOn(settingOf(parent, name));
}

export function wholeSetting(parent: XmlElement | undefined, name: string): number | undefined {
  return wholeNumber(settingOf(parent, name));
}
