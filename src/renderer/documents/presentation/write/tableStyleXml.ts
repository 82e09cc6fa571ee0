import type { TableStylePartName } from '../tables/tableStyle.ts';
import { colorXml, type LineSpec, lineXml } from './fillXml.ts';

export interface TableStylePartSpec {
  /** Colors are six digits without a "#". */
  text?: string;
  fill?: string;
  bold?: boolean;
  insideH?: LineSpec;
  insideV?: LineSpec;
}

/** Writes one part of a table style, such as its first row, for `ppt/tableStyles.xml`. */
export function writeTableStylePartXml(
  name: TableStylePartName,
  { text, fill, bold, insideH, insideV }: TableStylePartSpec,
): string {
  const color = (digits: string | undefined) => (digits ? colorXml(`#${digits}`) : '');
  const border = (side: string, line: LineSpec | undefined) => (line ? `<a:${side}>${lineXml(line)}</a:${side}>` : '');
  const borders = border('insideH', insideH) + border('insideV', insideV);
  const look =
    (borders && `<a:tcBdr>${borders}</a:tcBdr>`) +
    (fill ? `<a:fill><a:solidFill>${color(fill)}</a:solidFill></a:fill>` : '');
  const letters = text || bold ? `<a:tcTxStyle${bold ? ' b="on"' : ''}>${color(text)}</a:tcTxStyle>` : '';
  return `<a:${name}>${letters}${look && `<a:tcStyle>${look}</a:tcStyle>`}</a:${name}>`;
}
