/** Reads which lines the cells of a Word table have. Tables without lines arrange texts, for example signatures. */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { attributeNamed, childNamed, numberNamed } from '../xmlNames.ts';
import { firstWith } from './docxStyles.ts';

/** The names of each side, in the order of a page's cell borders. */
const SIDES = [
  { names: ['top'], inside: 'insideH' },
  { names: ['right', 'end'], inside: 'insideV' },
  { names: ['bottom'], inside: 'insideH' },
  { names: ['left', 'start'], inside: 'insideV' },
];
/** In eighths of a point. */
const THICK = 12;

/** `edges` tells for each side of the cell whether it is an edge of the table. `styles` are those of the table. */
export type BordersOfCell = (properties: XmlElement | undefined, edges: readonly boolean[]) => string;

export function docxBorders(table: XmlElement, styles: readonly XmlElement[]): BordersOfCell {
  const sources = [table, ...styles].map((source) => childNamed(source, 'tblPr', 'tblBorders'));
  // Such styles have other lines for some rows and columns, which are not read.
  const isComplex = styles.some((style) => childNamed(style, 'tblStylePr'));
  return (properties, edges) =>
    SIDES.map(({ names, inside }, side) => {
      const lineIn = (places: readonly (XmlElement | undefined)[], wanted: readonly string[]) =>
        wanted.map((name) => firstWith(places, name)).find(Boolean);
      const own = lineIn([childNamed(properties, 'tcBorders')], names);
      const line = own ?? lineIn(sources, edges[side] ? names : [inside]);
      return line ? letterOf(line) : isComplex ? '-' : 'n';
    }).join('');
}

function letterOf(line: XmlElement): string {
  const kind = attributeNamed(line, 'val') ?? 'none';
  if (kind === 'none' || kind === 'nil') return 'n';
  if (/^(dot|dash)/.test(kind)) return 'd';
  return numberNamed(line, 'sz') >= THICK ? 't' : '-';
}
