/**
 * Lets NUMBERSTRING return the same texts as Korean spreadsheets. For 1200, they are "일천이백", "壹阡貳百" with type 2, and
 * "일이영영" with type 3. The editor returns simplified Chinese characters.
 */
import { type ArrayValueObject, type BaseValueObject, StringValueObject } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { correctFunction } from './correctFunction.ts';

const CHINESE = [...'〇一二三四五六七八九十百千万亿兆'];
const KOREAN = [...'영일이삼사오육칠팔구십백천만억조'];
/** The characters of type 2, which are hard to forge. */
const FORMAL_CHINESE = [...'零壹贰叁肆伍陆柒捌玖拾佰仟万亿兆'];
const FORMAL_KOREAN = [...'零壹貳參四伍六七八九拾百阡萬億兆'];

/** Estimates often repeat their total in words, so that nobody can change a digit. */
export function writeAmountsInKorean(injector: Injector): void {
  correctFunction(injector, ['NUMBERSTRING'], (calculate) => (...values) => {
    const result = calculate(...values) as BaseValueObject;
    return result.isArray() ? (result as ArrayValueObject).mapValue(inKorean) : inKorean(result);
  });
}

function inKorean(value: BaseValueObject): BaseValueObject {
  if (!value.isString()) return value;
  const text = String(value.getValue());
  const isFormal = /[零壹贰叁肆伍陆柒捌玖]/.test(text);
  const [chinese, korean] = isFormal ? [FORMAL_CHINESE, FORMAL_KOREAN] : [CHINESE, KOREAN];
  // Korean has no zeros between the units: 1,005 is "일천오".
  const spoken = /[十百千拾佰仟万亿兆]/.test(text) ? text.replace(/[〇零]/g, '') : text;
  return StringValueObject.create(spoken.replace(/./gu, (sign) => korean[chinese.indexOf(sign)] ?? sign));
}
