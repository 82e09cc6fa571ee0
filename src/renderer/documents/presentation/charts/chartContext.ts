import type { XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import type { Fill } from '../model/appearance.ts';
import type { PointBudget } from './pointCaches.ts';

/** Shared by all functions that read a chart. */
export interface ChartContext {
  theme?: PptxTheme;
  /** Reads the fill of a `c:spPr` with the pictures of the chart. */
  readFill: (spPr: XmlElement | undefined) => Fill | undefined;
  budget: PointBudget;
  /** Whether the workbook uses the 1904 date system. */
  is1904: boolean;
}
