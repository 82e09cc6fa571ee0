/**
 * Writes amounts in Korean words. For the number formats [DBNum1] to [DBNum4], the editor would show digits, and its function
 * NUMBERSTRING returns simplified Chinese characters. In Korean spreadsheets, it returns "일천이백" for 1200, "壹阡貳百" with
 * type 2, and "일이영영" with type 3.
 */
import {
  type ArrayValueObject,
  type BaseValueObject,
  INTERCEPTOR_POINT,
  InterceptCellContentPriority,
  SheetInterceptorService,
  StringValueObject,
} from '@univerjs/preset-sheets-core';
import { CellValueType, type Injector, InterceptorEffectEnum, numfmt } from '@univerjs/presets';
import { KOREAN_NUMERALS, withKoreanNumerals } from '../../../../shared/office/koreanNumerals.ts';
import { correctFunction } from './correctFunction.ts';

const CHINESE = [...'〇一二三四五六七八九十百千万亿兆'];
/** The characters of type 2. */
const FORMAL_CHINESE = [...'零壹贰叁肆伍陆柒捌玖拾佰仟万亿兆'];

export function showAmountsInKorean(injector: Injector): void {
  injector.get(SheetInterceptorService).intercept(INTERCEPTOR_POINT.CELL_CONTENT, {
    displayOnly: true,
    effect: InterceptorEffectEnum.Value,
    // After the editor has formatted the number.
    priority: InterceptCellContentPriority.NUMFMT - 1,
    handler(cell, { workbook }, next) {
      const pattern = cell?.t === CellValueType.NUMBER && workbook.getStyles().getStyleByCell(cell)?.n?.pattern;
      if (!pattern || numfmt.isDateFormat(pattern)) return next(cell);
      const text = String(cell?.v ?? '');
      const shown = withKoreanNumerals(text, pattern);
      // Other numbers must not become texts. With the format "General", they would be shown as "1.14E+06".
      return next(shown === text ? cell : { ...cell, v: shown });
    },
  });
}

/** Estimates often repeat their total in words, so that nobody can change a digit. */
export function writeAmountsInKorean(injector: Injector): void {
  correctFunction(injector, ['TEXT'], (calculate) => (value, format) => {
    const pattern = String((format as BaseValueObject).getValue());
    const result = calculate(value as BaseValueObject, format as BaseValueObject) as BaseValueObject;
    const inWords = (text: BaseValueObject) =>
      text.isString() ? StringValueObject.create(withKoreanNumerals(String(text.getValue()), pattern)) : text;
    return result.isArray() ? (result as ArrayValueObject).mapValue(inWords) : inWords(result);
  });
  correctFunction(injector, ['NUMBERSTRING'], (calculate) => (...values) => {
    const result = calculate(...values) as BaseValueObject;
    return result.isArray() ? (result as ArrayValueObject).mapValue(inKorean) : inKorean(result);
  });
}

function inKorean(value: BaseValueObject): BaseValueObject {
  if (!value.isString()) return value;
  const text = String(value.getValue());
  const isFormal = /[零壹贰叁肆伍陆柒捌玖]/.test(text);
  const [chinese, korean] = isFormal ? [FORMAL_CHINESE, KOREAN_NUMERALS[2]] : [CHINESE, KOREAN_NUMERALS[4]];
  // Korean has no zeros between the units: 1,005 is "일천오".
  const spoken = /[十百千拾佰仟万亿兆]/.test(text) ? text.replace(/[〇零]/g, '') : text;
  return StringValueObject.create(spoken.replace(/./gu, (sign) => korean[chinese.indexOf(sign)] ?? sign));
}
