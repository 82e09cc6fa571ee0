import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import type { ChartModel, ChartSeries, DataLabelOverride } from '../model/chart.ts';
import {
  defaultRunProperties,
  firstRunProperties,
  isAllCaps,
  isBold,
  joinRichText,
  letterSpacingPt,
  textColor,
  textRotationDeg,
  textSizePt,
} from './chartText.ts';
import { specialFormat } from './pointCaches.ts';
import { isSet, wholeSetting } from './settings.ts';

const SHOWN = ['c:showVal', 'c:showCatName', 'c:showSerName', 'c:showPercent'];

type SeriesLabels = Pick<
  ChartSeries,
  'dataLabels' | 'dataLabelFmt' | 'dataLabelFill' | 'dataLabelBorder' | 'dLblOverrides' | 'dLblOnlyPoints'
>;

/** Series without label settings inherit those of the plot. */
export function readSeriesLabels(series: XmlElement, plot: XmlElement, theme: PptxTheme | undefined): SeriesLabels {
  const own = childOf(series, 'c:dLbls');
  const labels = own ?? childOf(plot, 'c:dLbls');
  const isOff = !labels || isSet(labels, 'c:delete');
  const showsValues = !isOff && (isSet(labels, 'c:showVal') || isSet(labels, 'c:showPercent'));
  const overrides = childrenOf(own, 'c:dLbl').flatMap((label) => readOverride(label, theme));
  const hasShownPoint = overrides.some(
    ({ hidden, val, cat, ser, pct, text }) => !hidden && (val || cat || ser || pct || text),
  );
  const isOnlyPoints = hasShownPoint && (isOff || !SHOWN.some((name) => isSet(own, name)));
  const box = readLabelBox(childOf(own, 'c:spPr'), theme);
  return {
    dataLabels: showsValues || hasShownPoint,
    dataLabelFmt: specialFormat(attributeOf(childOf(own, 'c:numFmt'), 'formatCode')),
    dataLabelFill: box.fill,
    dataLabelBorder: box.border,
    dLblOverrides: overrides.length > 0 ? overrides : undefined,
    dLblOnlyPoints: isOnlyPoints || undefined,
  };
}

function readOverride(label: XmlElement, theme: PptxTheme | undefined): DataLabelOverride[] {
  const idx = wholeSetting(label, 'c:idx');
  if (idx === undefined) return [];
  if (isSet(label, 'c:delete')) return [{ idx, hidden: true }];
  const rich = childOf(label, 'c:tx', 'c:rich');
  const text = joinRichText(rich);
  if (!text && !SHOWN.some((name) => childOf(label, name))) return [];
  const properties =
    firstRunProperties(rich) ?? defaultRunProperties(rich) ?? defaultRunProperties(childOf(label, 'c:txPr'));
  return [
    {
      idx,
      val: isSet(label, 'c:showVal'),
      cat: isSet(label, 'c:showCatName'),
      ser: isSet(label, 'c:showSerName'),
      pct: isSet(label, 'c:showPercent'),
      ...(text && { text, bold: isBold(properties) ?? false }),
      sizePt: textSizePt(properties),
      color: textColor(properties, theme),
      ...readLabelBox(childOf(label, 'c:spPr'), theme),
    },
  ];
}

function readLabelBox(spPr: XmlElement | undefined, theme: PptxTheme | undefined): { fill?: string; border?: string } {
  return {
    fill: readColor(childOf(spPr, 'a:solidFill'), theme),
    border: readColor(childOf(spPr, 'a:ln', 'a:solidFill'), theme),
  };
}

/** Takes all series and plots by priority. The first one that shows labels defines the settings. */
export function readDataLabelSettings(nodes: readonly XmlElement[]): Partial<ChartModel> {
  const settings = nodes.flatMap((node) => readNodeSettings(node) ?? []);
  const deciding = settings.find(({ val, pct, ser, cat }) => val || pct || ser || cat);
  if (!deciding) return {};
  const all = [deciding, ...settings];
  const { val, pct, ser, cat } = deciding;
  return {
    dataLabels: true,
    dataLabelsPct: (pct && !val) || undefined,
    dataLabelsValPct: (pct && val) || undefined,
    dataLabelSerName: ser || undefined,
    dataLabelCatName: cat || undefined,
    dataLabelNoValue: !(val || pct) || undefined,
    dataLabelFmt: all.find(({ format }) => format)?.format,
    dataLabelPt: all.find(({ sizePt }) => sizePt)?.sizePt,
    dataLabelRotDeg: all.find(({ rotationDeg }) => rotationDeg)?.rotationDeg,
    dataLabelSpcPt: all.find(({ spacingPt }) => spacingPt)?.spacingPt,
    dataLabelBold: settings.some(({ bold }) => bold) || undefined,
    dataLabelCaps: settings.some(({ caps }) => caps) || undefined,
  };
}

function readNodeSettings(node: XmlElement) {
  const labels = childOf(node, 'c:dLbls');
  if (!labels || isSet(labels, 'c:delete')) return undefined;
  const text = childOf(labels, 'c:txPr');
  const properties = defaultRunProperties(text);
  return {
    val: isSet(labels, 'c:showVal'),
    pct: isSet(labels, 'c:showPercent'),
    ser: isSet(labels, 'c:showSerName'),
    cat: isSet(labels, 'c:showCatName'),
    format: specialFormat(attributeOf(childOf(labels, 'c:numFmt'), 'formatCode')),
    sizePt: textSizePt(properties),
    bold: isBold(properties),
    caps: isAllCaps(properties),
    spacingPt: letterSpacingPt(properties),
    rotationDeg: textRotationDeg(text),
  };
}
