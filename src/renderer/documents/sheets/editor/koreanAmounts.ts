/** Lets =NUMBERSTRING(A1,1) return "일천이백", as in Korean spreadsheets. The editor writes it in Chinese characters. */
import {
  type ArrayValueObject,
  type BaseValueObject,
  type FunctionVariantType,
  IFunctionService,
  StringValueObject,
} from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

const CHINESE = [...'〇一二三四五六七八九十百千万亿兆'];
const KOREAN = [...'영일이삼사오육칠팔구십백천만억조'];

/** Estimates often repeat their total in words, so that nobody can change a digit. */
export function writeAmountsInKorean(injector: Injector): void {
  const functions = injector.get(IFunctionService);
  const find = functions.getExecutor.bind(functions);
  const changed = new Set<unknown>();
  functions.getExecutor = (name) => {
    const executor = find(name);
    if (!executor || String(name) !== 'NUMBERSTRING' || changed.has(executor)) return executor;
    const calculate = executor.calculate.bind(executor) as (...values: FunctionVariantType[]) => BaseValueObject;
    executor.calculate = (...values: FunctionVariantType[]) => {
      const result = calculate(...values);
      return result.isArray() ? (result as ArrayValueObject).mapValue(inKorean) : inKorean(result);
    };
    changed.add(executor);
    return executor;
  };
}

function inKorean(value: BaseValueObject): BaseValueObject {
  if (!value.isString()) return value;
  const text = String(value.getValue());
  // Korean has no zeros between the units: 1,005 is "일천오".
  const spoken = /[十百千万亿兆]/.test(text) ? text.replaceAll('〇', '') : text;
  return StringValueObject.create(spoken.replace(/./gu, (sign) => KOREAN[CHINESE.indexOf(sign)] ?? sign));
}
