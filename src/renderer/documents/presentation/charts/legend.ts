import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { decimalNumber, isOn } from '../drawing/numbers.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import type { ChartModel, LegendLayout } from '../model/chart.ts';
import { defaultRunProperties, isBlankedOut, isBold, textColor, textSizePt } from './chartText.ts';
import type { SeriesGroup } from './series.ts';
import { isSet, settingOf, wholeSetting } from './settings.ts';

export function readLegend(
  legend: XmlElement | undefined,
  { theme, groups, isReversed }: { theme?: PptxTheme; groups: readonly SeriesGroup[]; isReversed: boolean },
): Partial<ChartModel> {
  if (!legend) return {};
  const position = settingOf(legend, 'c:legendPos') ?? 'r';
  const isUnsettled = !childOf(legend, 'c:overlay') && !childOf(legend, 'c:legendPos');
  const text = childOf(legend, 'c:txPr');
  const properties = defaultRunProperties(text);
  return {
    legendPos: isBlankedOut(properties) ? undefined : position,
    legendOverlay: isSet(legend, 'c:overlay') || isUnsettled || undefined,
    legendLayout: readLegendLayout(childOf(legend, 'c:layout', 'c:manualLayout')),
    legendPt: textSizePt(properties),
    legendBold: isBold(properties),
    legendColor: textColor(properties, theme),
    legendRtl: isOn(attributeOf(childOf(text, 'a:p', 'a:pPr'), 'rtl')) || undefined,
    legendOrder: readLegendOrder(legend, { position, groups, isReversed }),
  };
}

function readLegendLayout(layout: XmlElement | undefined): LegendLayout | undefined {
  const number = (name: string) => decimalNumber(settingOf(layout, name));
  const mode = (name: string) => (settingOf(layout, name) === 'edge' ? 'edge' : 'factor');
  const size = (name: string) => ((number(name) ?? 0) > 0 ? number(name) : undefined);
  const x = number('c:x');
  const y = number('c:y');
  if (x === undefined && y === undefined) return undefined;
  return { x, xMode: mode('c:xMode'), y, yMode: mode('c:yMode'), w: size('c:w'), h: size('c:h') };
}

/** The legend lists stacked and horizontal bars in their visual order. Undefined means the normal order. */
function readLegendOrder(
  legend: XmlElement,
  { position, groups, isReversed }: { position: string; groups: readonly SeriesGroup[]; isReversed: boolean },
): number[] | undefined {
  const isBeside = ['r', 'l', 'tr'].includes(position);
  const order = groups.flatMap(({ start, end, hbar, stacked }) => {
    const indexes = Array.from({ length: end - start }, (_, index) => start + index);
    return (hbar && !isReversed) || (stacked && isBeside) ? indexes.reverse() : indexes;
  });
  const entries = childrenOf(legend, 'c:legendEntry').filter((entry) => isSet(entry, 'c:delete'));
  const deleted = new Set(entries.map((entry) => wholeSetting(entry, 'c:idx')));
  const shown = order.filter((_, place) => !deleted.has(place));
  const isPlain = shown.length === order.length && shown.every((series, index) => series === index);
  return isPlain ? undefined : shown;
}
