/**
 * Compares texts with criteria such as "*wallpaper*" in SUMIF, COUNTIF, MATCH or XLOOKUP. The editor uses a regular expression,
 * which needs years for some criteria with many asterisks, and all other formulas would keep their old results.
 */
import { BooleanValueObject, compareToken, StringValueObject } from '@univerjs/preset-sheets-core';

export function compareWildcardsQuickly(): void {
  const { compareBy } = StringValueObject.prototype;
  StringValueObject.prototype.compareBy = function (value, operator, isCaseSensitive = false) {
    const compare = () => compareBy.call(this, value, operator, isCaseSensitive);
    if (typeof value !== 'string' || !/[*?]/.test(value)) return compare();
    const isMatch = () =>
      isCaseSensitive
        ? matchesWildcards(this.getValue(), value)
        : matchesWildcards(this.getValue().toLowerCase(), value.toLowerCase());
    switch (operator) {
      case compareToken.EQUALS:
        return BooleanValueObject.create(isMatch());
      case compareToken.NOT_EQUAL:
        return BooleanValueObject.create(!isMatch());
      case compareToken.GREATER_THAN:
      case compareToken.GREATER_THAN_OR_EQUAL: {
        const isLess = compareBy.call(this, value, compareToken.LESS_THAN, isCaseSensitive).getValue();
        return BooleanValueObject.create(!isLess || isMatch());
      }
      default:
        return compare();
    }
  };
}

/** "*" stands for any text, "?" for one letter, and "~" before them for the characters themselves. */
function matchesWildcards(text: string, pattern: string): boolean {
  const parts = pattern.match(/~[*?]|./gs) ?? [];
  let position = 0;
  let part = 0;
  /** The last asterisk, and where the text after it begins. Earlier asterisks never need another try. */
  let asterisk = -1;
  let next = 0;
  while (position < text.length) {
    const wanted = parts[part];
    if (wanted === '*') {
      asterisk = part;
      next = position;
      part += 1;
    } else if (wanted === '?' || wanted?.at(-1) === text[position]) {
      position += 1;
      part += 1;
    } else if (asterisk >= 0) {
      next += 1;
      position = next;
      part = asterisk + 1;
    } else return false;
  }
  return parts.slice(part).every((rest) => rest === '*');
}
