/**
 * Fixes references with F4 like other spreadsheets: both ends of a range that was just chosen, and one end while the cursor
 * is inside of it. The editor would only fix the last cell of a chosen range, and then mix up the text of the cell and that
 * of the formula bar.
 */
import {
  IEditorService,
  ReferenceAbsoluteOperation,
  ReplaceTextRunsCommand,
  sequenceNodeType,
} from '@univerjs/preset-sheets-core';
import { CanceledError, ICommandService, type Injector } from '@univerjs/presets';
import { formulaParts } from './formulaParts.ts';

/** What each key press changes: B1, $B$1, B$1, $B1, and B1 again. The "$" are those of the column and the row. */
const NEXT: Readonly<Record<string, readonly [column: string, row: string]>> = {
  ',': ['$', '$'],
  '$,$': ['', '$'],
  ',$': ['$', ''],
  '$,': ['', ''],
};

export function fixReferencesWithKey(injector: Injector): void {
  const editors = injector.get(IEditorService);
  const commands = injector.get(ICommandService);
  commands.beforeCommandExecuted(({ id }) => {
    const editor = id === ReferenceAbsoluteOperation.id ? editors.getFocusEditor() : null;
    const cursor = editor?.getSelectionRanges()[0]?.endOffset;
    const formula = editor?.getDocumentData().body?.dataStream.replace(/\r\n$/, '') ?? '';
    const fixed = cursor === undefined ? null : withFixedReference(formula, cursor);
    if (!editor || !fixed) return;
    commands.syncExecuteCommand(ReplaceTextRunsCommand.id, {
      unitId: editor.getEditorId(),
      body: { dataStream: fixed.formula, textRuns: [] },
      textRanges: [{ startOffset: fixed.cursor, endOffset: fixed.cursor, collapsed: true }],
    });
    throw new CanceledError();
  });
}

/** Returns null if the cursor is not at a reference. */
export function withFixedReference(formula: string, cursor: number): { formula: string; cursor: number } | null {
  if (!formula.startsWith('=')) return null;
  const reference = formulaParts(formula.slice(1)).find(
    (part) =>
      typeof part === 'object' &&
      part.nodeType === sequenceNodeType.REFERENCE &&
      part.startIndex + 1 <= cursor &&
      cursor <= part.endIndex + 2,
  );
  if (typeof reference !== 'object') return null;
  const start = reference.startIndex + 1 + reference.token.lastIndexOf('!') + 1;
  const end = reference.endIndex + 2;
  const colon = formula.slice(start, end).indexOf(':') + start;
  const [from, to] =
    colon < start || cursor === end ? [start, end] : cursor <= colon ? [start, colon] : [colon + 1, end];
  const changed = formula
    .slice(from, to)
    .split(':')
    .map((cell, _, [first = '']) => withNextSigns(cell, first))
    .join(':');
  return {
    formula: formula.slice(0, from) + changed + formula.slice(to),
    cursor: Math.max(from, cursor + changed.length - (to - from)),
  };
}

/** Both ends of a range get the same signs, those that follow the ones of the first end. */
function withNextSigns(cell: string, first: string): string {
  const [, column = '', row = ''] = /^\$?([a-z]*)\$?(\d*)$/i.exec(cell) ?? [];
  // Whole columns and rows, such as B:B and 3:3.
  if (!column || !row) return first.startsWith('$') ? column + row : `$${column}${row}`;
  const [, fixColumn, fixRow] = /^(\$?)[a-z]+(\$?)/i.exec(first) ?? [];
  const [nextColumn, nextRow] = NEXT[`${fixColumn},${fixRow}`] ?? ['', ''];
  return nextColumn + column + nextRow + row;
}
