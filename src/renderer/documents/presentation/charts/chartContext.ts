import type { XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import type { Fill } from '../model/appearance.ts';
import type { PointBudget } from './pointCaches.ts';

/** What the readers of one chart share. */
export interface ChartContext {
  theme?: PptxTheme;
  /** Reads the fill of a `c:spPr` with the pictures of the chart. */
  readFill: (spPr: XmlElement | undefined) => Fill | undefined;
  budget: PointBudget;
  /** The workbook counts its days from 1904. */
  is1904: boolean;
}
