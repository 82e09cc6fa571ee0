/** Changes what functions and operators of formulas return. */
import { type BaseFunction, type FunctionVariantType, IFunctionService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

type Calculate = (...values: FunctionVariantType[]) => FunctionVariantType;

/** `correct` receives the editor's own calculation and returns the one that replaces it. */
export function correctFunction(
  injector: Injector,
  names: readonly string[],
  correct: (calculate: Calculate, name: string) => Calculate,
): void {
  const functions = injector.get(IFunctionService);
  const find = functions.getExecutor.bind(functions);
  const corrected = new Set<BaseFunction>();
  // The functions may be registered later.
  functions.getExecutor = (token) => {
    const name = String(token);
    const executor = find(token);
    if (!executor || !names.includes(name) || corrected.has(executor)) return executor;
    executor.calculate = correct(executor.calculate.bind(executor) as Calculate, name) as typeof executor.calculate;
    corrected.add(executor);
    return executor;
  };
}
