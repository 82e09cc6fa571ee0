/** Reads the style of single points. */
import { childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { wholeAttribute } from '../drawing/numbers.ts';
import type { ChartSeries, PointLine, Sparse } from '../model/chart.ts';
import type { ChartContext } from './chartContext.ts';
import { wholeSetting } from './settings.ts';

type PointStyles = Pick<ChartSeries, 'pointColors' | 'pointFills' | 'pointNoFill' | 'pointLines' | 'pointExplosionPct'>;

/** Ignores points outside of the series. */
export function readPointStyles(series: XmlElement, valueCount: number, context: ChartContext): PointStyles {
  const looks: Required<PointStyles> = {
    pointColors: [],
    pointFills: [],
    pointNoFill: [],
    pointLines: [],
    pointExplosionPct: [],
  };
  for (const point of childrenOf(series, 'c:dPt')) {
    const index = wholeSetting(point, 'c:idx') ?? -1;
    if (index < 0 || index >= valueCount) continue;
    const spPr = childOf(point, 'c:spPr');
    const color = readColor(childOf(spPr, 'a:solidFill'), context.theme);
    const isBare = childOf(spPr, 'a:noFill') !== undefined;
    const fill = color || isBare ? undefined : context.readFill(spPr);
    put(looks.pointColors, index, color);
    put(looks.pointNoFill, index, isBare || undefined);
    put(looks.pointFills, index, fill?.type === 'none' ? undefined : fill);
    put(looks.pointLines, index, readOutline(childOf(spPr, 'a:ln'), context));
    put(looks.pointExplosionPct, index, wholeSetting(point, 'c:explosion'));
  }
  return Object.fromEntries(Object.entries(looks).filter(([, list]) => list.length > 0));
}

/** Fills the gap before the index, because sparse arrays are slow. */
function put<Value>(list: Sparse<Value>, index: number, value: Value | undefined): void {
  if (value === undefined) return;
  while (list.length < index) list.push(undefined);
  list[index] = value;
}

export function readOutline(line: XmlElement | undefined, { theme }: ChartContext): PointLine | undefined {
  const width = wholeAttribute(line, 'w') ?? 0;
  const widthPt = width > 0 ? width / 12_700 : undefined;
  if (childOf(line, 'a:noFill')) return { color: null, widthPt };
  const color = readColor(childOf(line, 'a:solidFill'), theme);
  return color ? { color, widthPt } : undefined;
}
