/**
 * Continues the selected cells when they are filled upwards or to the left, like other spreadsheets: above a, b comes b, and
 * then a. The editor mirrors them or begins with another cell, and its formulas could read other rows and columns.
 */
import {
  AUTO_FILL_APPLY_TYPE,
  AUTO_FILL_DATA_TYPE,
  AutoFillController,
  AutoFillTools,
  type IAutoFillLocation,
  type IAutoFillRule,
  IAutoFillService,
  LexerTreeBuilder,
} from '@univerjs/preset-sheets-core';
import { Direction, type Injector } from '@univerjs/presets';

type Fill = NonNullable<NonNullable<IAutoFillRule['applyFunctions']>[AUTO_FILL_APPLY_TYPE.COPY]>;

/** Returns the new cells of a row or column, from the top or left. Not public. */
interface PatternFill {
  _getApplyData(
    pieces: Parameters<Fill>[3],
    sourceLength: number,
    targetLength: number,
    direction: Direction,
    applyType: AUTO_FILL_APPLY_TYPE,
    hasStyle: boolean,
    location: IAutoFillLocation,
  ): ReturnType<Fill>;
}

const { COPY, SERIES } = AUTO_FILL_APPLY_TYPE;

export function continuePatterns(injector: Injector): void {
  const controller = injector.get(AutoFillController) as unknown as PatternFill;
  const lexer = injector.get(LexerTreeBuilder);
  const fill = controller._getApplyData.bind(controller);
  let source: readonly number[] = [];
  /** Begins with cells outside of the target if the whole pattern doesn't fit. */
  let target: readonly (number | undefined)[] = [];

  controller._getApplyData = (pieces, sourceLength, targetLength, direction, applyType, hasStyle, location) => {
    const axis = isVertical(direction) ? 'rows' : 'cols';
    const isBackward = direction === Direction.UP || direction === Direction.LEFT;
    const missing = isBackward ? (sourceLength - (targetLength % sourceLength)) % sourceLength : 0;
    source = location.source[axis];
    target = [...Array.from({ length: missing }, () => undefined), ...location.target[axis]];
    const length = targetLength + missing;
    return fill(pieces, sourceLength, length, direction, applyType, hasStyle, location).slice(missing);
  };

  const copyFormulas: Fill = ({ data, index }, length, direction) =>
    AutoFillTools.fillCopy(data, length).map((cell, position) => {
      const from = index[position % data.length] ?? 0;
      const to = target[Math.floor(position / data.length) * source.length + from];
      const distance = to === undefined ? 0 : to - (source[from] ?? 0);
      const [columns, rows] = isVertical(direction) ? [0, distance] : [distance, 0];
      const moved = cell?.f ? { f: lexer.moveFormulaRefOffset(cell.f, columns, rows), si: null } : {};
      return { ...cell, ...moved, v: null, p: null, t: null };
    });

  const rules = injector.get(IAutoFillService).getRules();
  for (const [index, rule] of rules.entries()) {
    const copy: Fill =
      rule.type === AUTO_FILL_DATA_TYPE.FORMULA
        ? copyFormulas
        : ({ data }, length) => AutoFillTools.fillCopy(data, length);
    // All editors share the rule object, so replace it instead of changing it.
    rules[index] = { ...rule, applyFunctions: { [SERIES]: copy, ...rule.applyFunctions, [COPY]: copy } };
  }
}

const isVertical = (direction: Direction) => direction === Direction.UP || direction === Direction.DOWN;
