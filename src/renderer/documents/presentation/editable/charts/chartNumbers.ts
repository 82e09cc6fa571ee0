/** Computes axis ranges and formats numbers. */
import { divisorOf, isHiddenByFormat } from '../../../../../shared/office/cellText.ts';
import { formatExcelDate, isDateFormat } from '../../charts/excelDates.ts';
import type { ChartAxis } from '../../model/chart.ts';

export interface AxisScale {
  min: number;
  max: number;
  ticks: number[];
  /** The position of a value from 0 (minimum) to 1 (maximum). */
  place: (value: number) => number;
}

/** The preferred number of grid lines. */
const WANTED_STEPS = 7;
const MAX_TICKS = 60;

export function createScale(values: readonly number[], axis: ChartAxis = {}): AxisScale {
  const lowest = values.reduce((least, value) => Math.min(least, value), Number.POSITIVE_INFINITY);
  const highest = values.reduce((most, value) => Math.max(most, value), Number.NEGATIVE_INFINITY);
  const [low, high] = Number.isFinite(lowest) ? [lowest, highest] : [0, 1];
  return axis.logBase ? logarithmicScale(low, high, axis) : linearScale(low, high, axis);
}

function linearScale(low: number, high: number, axis: ChartAxis): AxisScale {
  // The axis starts at zero, unless all values are close together.
  const isNarrow = low > 0 ? (high - low) / high < 1 / 6 : high < 0 && (low - high) / low < 1 / 6;
  const from = axis.min ?? (isNarrow ? low - (high - low) / 2 : Math.min(0, low));
  const to = axis.max ?? (isNarrow ? high + (high - low) / 20 : Math.max(0, high));
  const range = to > from ? to - from : Math.abs(from) || 1;
  const step = axis.majorUnit && range / axis.majorUnit <= MAX_TICKS ? axis.majorUnit : niceStep(range / WANTED_STEPS);
  const min = axis.min ?? Math.floor(from / step + 1e-9) * step;
  let max = axis.max ?? Math.ceil((from + range) / step - 1e-9) * step;
  // Leaves space above the highest value.
  if (axis.max === undefined && high > 0 && max - high < step / 20) max += step;
  const count = Math.min(MAX_TICKS, Math.floor((max - min) / step + 1e-6));
  const ticks = Array.from({ length: count + 1 }, (_, index) => Number((min + index * step).toPrecision(12)));
  return { min, max, ticks, place: (value) => (value - min) / (max - min || 1) };
}

function niceStep(rough: number): number {
  const size = 10 ** Math.floor(Math.log10(rough));
  const factor = [1, 2, 5, 10].find((each) => each * size >= rough * 0.999) ?? 10;
  return factor * size;
}

function logarithmicScale(low: number, high: number, { logBase = 10, min, max }: ChartAxis): AxisScale {
  const power = (value: number) => Math.log(value) / Math.log(logBase);
  const first = Math.floor(power(Math.max(min ?? low, Number.MIN_VALUE)) + 1e-9);
  const last = Math.max(first + 1, Math.ceil(power(Math.max(max ?? high, Number.MIN_VALUE)) - 1e-9));
  const count = Math.min(MAX_TICKS, last - first);
  return {
    min: logBase ** first,
    max: logBase ** last,
    ticks: Array.from({ length: count + 1 }, (_, index) => logBase ** (first + index)),
    place: (value) => (value > 0 ? (power(value) - first) / (last - first) : 0),
  };
}

/** Supports decimals, thousands separators, percentages and literal text around the number. */
export function formatChartNumber(value: number, format?: string): string {
  if (!format) return String(Number(value.toPrecision(10)));
  if (isDateFormat(format)) return formatExcelDate(value, format) ?? String(value);
  if (isHiddenByFormat(value, format)) return '';
  const [positive = '', negative, zero] = format.replace(/\[[^\]]*\]/g, '').split(';');
  // Amounts often have a dash instead of a zero: #,##0;-#,##0;"-"
  if (value === 0 && zero && !/[#0]|general/i.test(zero)) return literalText(zero);
  const section = value < 0 && negative ? negative : positive;
  const pattern = /[#0?][#0?,.]*/.exec(section)?.[0];
  if (!pattern) return String(value);
  const digits = (/\.([0#?]+)/.exec(pattern)?.[1] ?? '').length;
  const size = (Math.abs(value) * (section.includes('%') ? 100 : 1)) / divisorOf(pattern);
  const number = size.toLocaleString('en-US', {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
    useGrouping: /,[#0?]/.test(pattern),
  });
  const around = section.split(pattern).map(literalText);
  return `${value < 0 && !negative ? '-' : ''}${around[0] ?? ''}${number}${around[1] ?? ''}`;
}

function literalText(section: string): string {
  return section.replace(/_.|\*./g, '').replace(/["\\?]/g, '');
}
