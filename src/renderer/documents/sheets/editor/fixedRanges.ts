/**
 * Lets F4 fix both ends of a range that was just chosen, like other spreadsheets. The editor only fixes the last cell, and
 * =SUM(B1:$B$4) reads other rows when it is filled down. While the cursor is inside the range, F4 changes one end.
 */
import { IEditorService, ReferenceAbsoluteOperation, sequenceNodeType } from '@univerjs/preset-sheets-core';
import { CanceledError, ICommandService, type Injector } from '@univerjs/presets';
import { formulaParts } from './formulaParts.ts';

const RANGE = /^(.*!)?(\$?)([a-z]+)(\$?)(\d+):\$?([a-z]+)\$?(\d+)$/i;
/** What each key press changes: B1, $B$1, B$1, $B1, and B1 again. The "$" are those of the column and the row. */
const NEXT: Readonly<Record<string, readonly [column: string, row: string]>> = {
  ',': ['$', '$'],
  '$,$': ['', '$'],
  ',$': ['$', ''],
  '$,': ['', ''],
};

export function fixWholeRanges(injector: Injector): void {
  const editors = injector.get(IEditorService);
  injector.get(ICommandService).beforeCommandExecuted(({ id }) => {
    const editor = id === ReferenceAbsoluteOperation.id ? editors.getFocusEditor() : null;
    const cursor = editor?.getSelectionRanges()[0]?.endOffset;
    const text = editor?.getDocumentData().body?.dataStream.replace(/\r\n$/, '') ?? '';
    const formula = cursor === undefined ? null : withFixedRange(text, cursor);
    if (!editor || cursor === undefined || formula === null) return;
    const offset = cursor + formula.length - text.length;
    editor.replaceText(formula, [{ startOffset: offset, endOffset: offset, collapsed: true }]);
    throw new CanceledError();
  });
}

/** Returns null if the cursor is not at the end of a range. */
export function withFixedRange(formula: string, cursor: number): string | null {
  const end = cursor - 2;
  const parts = formula.startsWith('=') ? formulaParts(formula.slice(1)) : [];
  const part = parts.find((one) => typeof one !== 'string' && one.endIndex === end);
  if (typeof part !== 'object' || part.nodeType !== sequenceNodeType.REFERENCE) return null;
  const [, tab = '', fixColumn, column, fixRow, row, lastColumn, lastRow] = RANGE.exec(part.token) ?? [];
  const [nextColumn, nextRow] = NEXT[`${fixColumn},${fixRow}`] ?? [];
  if (nextColumn === undefined) return null;
  const range = `${nextColumn}${column}${nextRow}${row}:${nextColumn}${lastColumn}${nextRow}${lastRow}`;
  return formula.slice(0, part.startIndex + 1) + tab + range + formula.slice(cursor);
}
