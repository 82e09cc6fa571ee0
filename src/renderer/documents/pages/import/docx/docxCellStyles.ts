/** Finds the parts of a Word table style that apply to a cell. For example, many styles have a colored first row. */
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { attributeNamed, childNamed, childrenNamed } from '../xmlNames.ts';
import { isOn } from './docxStyles.ts';

interface Place {
  row: number;
  column: number;
  colspan: number;
}

/** The parts that users can switch on or off for each table, with their bits in older files. */
const SWITCHES = {
  firstRow: 0x20,
  lastRow: 0x40,
  firstColumn: 0x80,
  lastColumn: 0x100,
  noHBand: 0x200,
  noVBand: 0x400,
};

/** The function returns the most specific styles first, and those of the whole table last. */
export function docxCellStyles(
  table: XmlElement,
  styles: readonly XmlElement[],
  { rows, columns }: { rows: number; columns: number },
): (place: Place) => readonly XmlElement[] {
  const look = childNamed(table, 'tblPr', 'tblLook');
  const bits = Number.parseInt(attributeNamed(look, 'val') ?? '0', 16);
  const isSet = (name: keyof typeof SWITCHES) => {
    const value = attributeNamed(look, name);
    return value === undefined ? (bits & SWITCHES[name]) !== 0 : isOn(value);
  };
  const [hasFirstRow, hasFirstColumn] = [isSet('firstRow'), isSet('firstColumn')];
  const [hasLastRow, hasLastColumn] = [isSet('lastRow'), isSet('lastColumn')];
  const [hasRowBands, hasColumnBands] = [!isSet('noHBand'), !isSet('noVBand')];
  const parts = styles.flatMap((style) => childrenNamed(style, 'tblStylePr'));
  return ({ row, column, colspan }) => {
    const types = [
      hasFirstRow && row === 0 && 'firstRow',
      hasLastRow && row === rows - 1 && 'lastRow',
      hasFirstColumn && column === 0 && 'firstCol',
      hasLastColumn && column + colspan === columns && 'lastCol',
      hasRowBands && `band${bandOf(row, hasFirstRow)}Horz`,
      hasColumnBands && `band${bandOf(column, hasFirstColumn)}Vert`,
    ];
    return [...types.flatMap((type) => parts.filter((part) => attributeNamed(part, 'type') === type)), ...styles];
  };
}

/** The stripes start after the first row or column if that has its own style. */
function bandOf(index: number, hasFirst: boolean): 1 | 2 {
  return (index - (hasFirst ? 1 : 0)) % 2 === 0 ? 1 : 2;
}
