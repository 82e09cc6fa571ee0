import { IStatusBarService } from '@univerjs/preset-sheets-core';
import { type Injector, numfmt } from '@univerjs/presets';

/** The sum of some dates is a date in another century. Working hours can be added up. */
export function hideSumOfDates(injector: Injector): void {
  const sum = injector
    .get(IStatusBarService)
    .getFunctions()
    .find(({ func }) => func === 'SUM');
  if (!sum) return;
  const { filter } = sum;
  sum.filter = (status) => {
    const type = status.pattern ? numfmt.getFormatInfo(status.pattern).type : undefined;
    return type !== 'date' && type !== 'datetime' && (filter?.(status) ?? true);
  };
}
