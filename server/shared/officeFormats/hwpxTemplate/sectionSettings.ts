/** Page settings of a Hangul document: A4, margins, notes and columns. The first paragraph must start with them. */
import { element } from '../xml.ts';

const NOTE_NUMBER = { type: 'DIGIT', userChar: '', prefixChar: '', suffixChar: ')', supscript: 0 };
const NOTE_LINE = { type: 'SOLID', width: '0.12 mm', color: '#000000' };

export function sectionSettingsRun(): string {
  const margins = { header: 4252, footer: 4252, gutter: 0, left: 8504, right: 8504, top: 5668, bottom: 4252 };
  const settings = element(
    'hp:secPr',
    {
      id: '',
      textDirection: 'HORIZONTAL',
      spaceColumns: 1134,
      tabStop: 8000,
      tabStopVal: 4000,
      tabStopUnit: 'HWPUNIT',
      outlineShapeIDRef: 1,
      memoShapeIDRef: 0,
      textVerticalWidthHead: 0,
      masterPageCnt: 0,
    },
    element('hp:grid', { lineGrid: 0, charGrid: 0, wonggojiFormat: 0 }),
    element('hp:startNum', { pageStartsOn: 'BOTH', page: 0, pic: 0, tbl: 0, equation: 0 }),
    element('hp:visibility', {
      hideFirstHeader: 0,
      hideFirstFooter: 0,
      hideFirstMasterPage: 0,
      border: 'SHOW_ALL',
      fill: 'SHOW_ALL',
      hideFirstPageNum: 0,
      hideFirstEmptyLine: 0,
      showLineNumber: 0,
    }),
    element('hp:lineNumberShape', { restartType: 0, countBy: 0, distance: 0, startNumber: 0 }),
    // "WIDELY" means portrait.
    element(
      'hp:pagePr',
      { landscape: 'WIDELY', width: 59_528, height: 84_186, gutterType: 'LEFT_ONLY' },
      element('hp:margin', margins),
    ),
    noteXml('hp:footNotePr', { length: -1, betweenNotes: 283, place: 'EACH_COLUMN' }),
    noteXml('hp:endNotePr', { length: 14_692_344, betweenNotes: 0, place: 'END_OF_DOCUMENT' }),
    ...['BOTH', 'EVEN', 'ODD'].map(pageBorderXml),
  );
  const columns = { id: '', type: 'NEWSPAPER', layout: 'LEFT', colCount: 1, sameSz: 1, sameGap: 0 };
  return element('hp:run', { charPrIDRef: 0 }, settings, element('hp:ctrl', {}, element('hp:colPr', columns)));
}

function noteXml(
  name: string,
  { length, betweenNotes, place }: { length: number; betweenNotes: number; place: string },
): string {
  return element(
    name,
    {},
    element('hp:autoNumFormat', NOTE_NUMBER),
    element('hp:noteLine', { length, ...NOTE_LINE }),
    element('hp:noteSpacing', { betweenNotes, belowLine: 567, aboveLine: 850 }),
    element('hp:numbering', { type: 'CONTINUOUS', newNum: 1 }),
    element('hp:placement', { place, beneathText: 0 }),
  );
}

function pageBorderXml(type: string): string {
  return element(
    'hp:pageBorderFill',
    { type, borderFillIDRef: 1, textBorder: 'PAPER', headerInside: 0, footerInside: 0, fillArea: 'PAPER' },
    element('hp:offset', { left: 1417, right: 1417, top: 1417, bottom: 1417 }),
  );
}
