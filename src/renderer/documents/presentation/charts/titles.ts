import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { ChartModel, ChartSeries } from '../model/chart.ts';
import type { ChartContext } from './chartContext.ts';
import {
  defaultRunProperties,
  firstRunProperties,
  joinRichText,
  letterSpacingPt,
  textColor,
  textSizePt,
} from './chartText.ts';
import { readCachedStrings } from './pointCaches.ts';
import { isSet } from './settings.ts';

/** A title without a text shows the name of the only series. */
export function readChartTitle(
  chart: XmlElement,
  series: readonly ChartSeries[],
  { theme, budget }: ChartContext,
): Partial<ChartModel> {
  const element = childOf(chart, 'c:title');
  if (!element) return {};
  const source = childOf(element, 'c:tx');
  const rich = childOf(source, 'c:rich');
  const isAutomatic = !source && !isSet(chart, 'c:autoTitleDeleted');
  const automatic = isAutomatic ? (series.length === 1 && series[0]?.name) || 'Chart Title' : undefined;
  const title = joinRichText(rich, '\n') ?? (readCachedStrings(source, budget)[0] || automatic);
  if (!title) return {};

  const ofAll = defaultRunProperties(childOf(element, 'c:txPr'));
  const looks = [firstRunProperties(rich), defaultRunProperties(rich), ofAll];
  const first = <Value>(read: (properties: XmlElement | undefined) => Value | undefined) =>
    looks.map(read).find((value) => value !== undefined);
  const bold = first((properties) => attributeOf(properties, 'b'));
  return {
    title,
    titleOverlay: isSet(element, 'c:overlay') || undefined,
    titlePt: textSizePt(ofAll) ?? first(textSizePt),
    titleBold: bold === undefined ? undefined : bold === '1',
    titleItalic: first((properties) => attributeOf(properties, 'i')) === '1' || undefined,
    titleColor: first((properties) => textColor(properties, theme)),
    titleCaps: first((properties) => attributeOf(properties, 'cap')) === 'all' || undefined,
    titleSpcPt: first(letterSpacingPt),
  };
}
