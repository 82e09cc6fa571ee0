/** Writes a workbook of the sheet editor as an Excel file. */
import { codedError } from '../../../src/shared/errors/codedError.ts';
import type { SheetSnapshot, WorkbookSnapshot } from '../../../src/shared/office/workbookSnapshot.ts';
import {
  contentTypesPart,
  corePropertiesPart,
  RELATIONSHIPS,
  relationshipsPart,
  rootRelationshipsPart,
} from './openXmlParts.ts';
import { type SharedStrings, SPREADSHEET, sheetXml } from './xlsxSheet.ts';
import { styleBook } from './xlsxStyles.ts';
import { element, escapeXml, xmlPart } from './xml.ts';
import { writeZip } from './zipWrite.ts';

const SPREADSHEETML = 'application/vnd.openxmlformats-officedocument.spreadsheetml';

export function writeXlsx({ title, snapshot }: { title: string; snapshot: WorkbookSnapshot }): Uint8Array<ArrayBuffer> {
  const sheets = snapshot.sheetOrder.flatMap((id) =>
    Object.hasOwn(snapshot.sheets, id) ? (snapshot.sheets[id] ?? []) : [],
  );
  if (sheets.length === 0) throw codedError('office_sheet_empty');
  const styles = styleBook(snapshot.styles);
  const strings: SharedStrings = new Map();
  const sheetParts = sheets.map((sheet, index) =>
    xmlPart(`xl/worksheets/sheet${index + 1}.xml`, sheetXml(sheet, { styles, strings }, { isFirst: index === 0 })),
  );
  return writeZip([
    contentTypesPart([
      ['xl/workbook.xml', `${SPREADSHEETML}.sheet.main+xml`],
      ...sheetParts.map(({ name }) => [name, `${SPREADSHEETML}.worksheet+xml`] as const),
      ['xl/styles.xml', `${SPREADSHEETML}.styles+xml`],
      ['xl/sharedStrings.xml', `${SPREADSHEETML}.sharedStrings+xml`],
    ]),
    rootRelationshipsPart('xl/workbook.xml'),
    xmlPart('xl/workbook.xml', workbookXml(sheets)),
    relationshipsPart('xl/_rels/workbook.xml.rels', [
      ...sheets.map((_, index) => ({
        type: `${RELATIONSHIPS}/worksheet`,
        target: `worksheets/sheet${index + 1}.xml`,
      })),
      { type: `${RELATIONSHIPS}/styles`, target: 'styles.xml' },
      { type: `${RELATIONSHIPS}/sharedStrings`, target: 'sharedStrings.xml' },
    ]),
    ...sheetParts,
    // Written after the sheets, which collect the styles and texts.
    xmlPart('xl/styles.xml', styles.toXml()),
    xmlPart('xl/sharedStrings.xml', sharedStringsXml(strings)),
    corePropertiesPart(title),
  ]);
}

function workbookXml(sheets: readonly SheetSnapshot[]): string {
  const tabs = sheets.map(({ name }, index) =>
    element('sheet', { name, sheetId: index + 1, 'r:id': `rId${index + 1}` }),
  );
  return element(
    'workbook',
    { xmlns: SPREADSHEET, 'xmlns:r': RELATIONSHIPS },
    element('bookViews', {}, element('workbookView')),
    element('sheets', {}, ...tabs),
    element('calcPr', { calcId: 191_029, fullCalcOnLoad: 1 }),
  );
}

function sharedStringsXml(strings: SharedStrings): string {
  const items = [...strings.keys()].map((text) => `<si><t xml:space="preserve">${escapeXml(text)}</t></si>`);
  const counts = { xmlns: SPREADSHEET, count: strings.size, uniqueCount: strings.size };
  return element('sst', counts, items.join(''));
}
