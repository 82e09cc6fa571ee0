import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { decimalNumber, wholeAttribute } from '../drawing/numbers.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import type { ChartAxis } from '../model/chart.ts';
import {
  defaultRunProperties,
  firstRunProperties,
  isAllCaps,
  isBlankedOut,
  isBold,
  joinRichText,
  letterSpacingPt,
  textColor,
  textRotationDeg,
  textSizePt,
} from './chartText.ts';
import { type PointBudget, readCachedStrings, specialFormat } from './pointCaches.ts';
import { isSet, settingOf, wholeSetting } from './settings.ts';

const AUTOMATIC_GRID = '#E6E6E6';
const CROSSINGS = ['autoZero', 'min', 'max'];

/** Returns undefined if the axis sets nothing. */
export function readAxis(
  axis: XmlElement | undefined,
  theme: PptxTheme | undefined,
  budget: PointBudget,
): ChartAxis | undefined {
  if (!axis) return undefined;
  const scaling = childOf(axis, 'c:scaling');
  const number = (parent: XmlElement | undefined, name: string) => decimalNumber(settingOf(parent, name));
  const positive = (name: string) => ((number(axis, name) ?? 0) > 0 ? number(axis, name) : undefined);
  const interval = (name: string) => {
    const count = wholeSetting(axis, name) ?? 0;
    return count > 1 ? count : undefined;
  };
  const logBase = number(scaling, 'c:logBase') ?? 0;
  const labels = settingOf(axis, 'c:tickLblPos');
  const line = childOf(axis, 'c:spPr', 'a:ln');
  const read: ChartAxis = {
    hidden: isSet(axis, 'c:delete') || undefined,
    min: number(scaling, 'c:min'),
    max: number(scaling, 'c:max'),
    reversed: settingOf(scaling, 'c:orientation') === 'maxMin' || undefined,
    logBase: logBase >= 2 && logBase <= 1000 ? logBase : undefined,
    crosses: CROSSINGS.find((crossing) => crossing === settingOf(axis, 'c:crosses')),
    tickLblHidden: labels === 'none' || undefined,
    tickLblPos: labels === 'low' || labels === 'high' ? labels : undefined,
    ...readLabels(childOf(axis, 'c:txPr'), theme),
    numFmt: specialFormat(attributeOf(childOf(axis, 'c:numFmt'), 'formatCode')),
    lineColor: readColor(childOf(line, 'a:solidFill'), theme),
    lineHidden: childOf(line, 'a:noFill') ? true : undefined,
    ...readMajorGrid(childOf(axis, 'c:majorGridlines'), theme),
    ...readMinorGrid(childOf(axis, 'c:minorGridlines'), theme),
    majorUnit: positive('c:majorUnit'),
    minorUnit: positive('c:minorUnit'),
    tickLblSkip: interval('c:tickLblSkip'),
    tickMarkSkip: interval('c:tickMarkSkip'),
    ...readTitle(childOf(axis, 'c:title'), theme, budget),
  };
  return Object.values(read).some((value) => value !== undefined) ? read : undefined;
}

function readLabels(text: XmlElement | undefined, theme: PptxTheme | undefined): ChartAxis {
  const properties = defaultRunProperties(text);
  return {
    labelColor: textColor(properties, theme),
    labelSizePt: textSizePt(properties),
    labelBold: isBold(properties),
    labelCaps: isAllCaps(properties),
    labelSpcPt: letterSpacingPt(properties),
    tickLblGarbage: isBlankedOut(properties) || undefined,
    labelRotDeg: textRotationDeg(text),
  };
}

function readMajorGrid(grid: XmlElement | undefined, theme: PptxTheme | undefined): ChartAxis {
  if (!grid) return {};
  const line = childOf(grid, 'c:spPr', 'a:ln');
  const color = readColor(childOf(line, 'a:solidFill'), theme);
  const dash = settingOf(line, 'a:prstDash');
  const isDashed = dash !== undefined && dash !== 'solid';
  return {
    gridColor: color ?? AUTOMATIC_GRID,
    gridColorAuto: !color || undefined,
    gridDash: isDashed || undefined,
    gridDashVal: isDashed ? dash : undefined,
    gridWidthEmu: lineWidth(line),
  };
}

function readMinorGrid(grid: XmlElement | undefined, theme: PptxTheme | undefined): ChartAxis {
  if (!grid) return {};
  const line = childOf(grid, 'c:spPr', 'a:ln');
  const minorGridColor = readColor(childOf(line, 'a:solidFill'), theme);
  return minorGridColor ? { minorGridColor, minorGridWidthEmu: lineWidth(line) } : { minorGridAuto: true };
}

/** Returns the width in EMU, undefined if it isn't set. */
export function lineWidth(line: XmlElement | undefined): number | undefined {
  const width = wholeAttribute(line, 'w') ?? 0;
  return width > 0 ? width : undefined;
}

function readTitle(element: XmlElement | undefined, theme: PptxTheme | undefined, budget: PointBudget): ChartAxis {
  if (!element) return {};
  const text = childOf(element, 'c:tx');
  const rich = childOf(text, 'c:rich');
  const title = joinRichText(rich) ?? (text ? readCachedStrings(text, budget)[0] : 'Axis Title');
  if (!title) return {};
  const properties =
    firstRunProperties(rich) ?? defaultRunProperties(rich) ?? defaultRunProperties(childOf(element, 'c:txPr'));
  return {
    title,
    titleOverlay: isSet(element, 'c:overlay') || undefined,
    titleSizePt: textSizePt(properties),
    titleBold: isBold(properties),
    titleItalic: attributeOf(properties, 'i') === '1' || undefined,
    titleColor: textColor(properties, theme),
  };
}
