/*
 * Drives the spreadsheet for a walk: it creates a document, clicks cells by their position on the
 * canvas, and reads the result from the database. As the cells are drawn and not elements of the
 * page, nothing on the screen tells their texts. An open cell is missing in the database, so a
 * flag that is set when the cell is opened lets read add it with the text it is expected to have.
 */
import type { WorkbookSnapshot } from '../../../src/shared/office/workbookSnapshot.ts';
import { recordOf } from '../../../src/shared/records/looseValues.ts';
import { createDocument, type TypingDesk } from '../typing/desk.ts';
import { WORD } from './nextKeys.ts';
import type { WalkedEditor } from './walk.ts';

/** In the first column. The keys must not reach the cell below it. */
const ROW = 2;

export function walkedSheets(desk: TypingDesk): WalkedEditor {
  const { page, cloud } = desk;
  let address = '';
  /** The text of an open cell is only drawn, and not stored yet. */
  let isOpen = false;

  async function select(row: number): Promise<void> {
    // The first canvas is the formula bar.
    const grid = await page.locator('[data-sheet-editor] canvas').last().boundingBox();
    // Each row is 24 pixels further down, so row 2 is clicked 80 pixels below the top of the
    // canvas and row 3 at 104. Without a canvas, nothing is clicked.
    if (grid) await page.mouse.click(grid.x + 100, grid.y + 32 + 24 * row);
  }
  return {
    async open() {
      // Otherwise read would add an open cell to the new document, where none was opened.
      isOpen = false;
      address = await createDocument(desk, '새 시트');
      await page.locator('[id^="__editor_"]:focus').waitFor({ state: 'attached' });
      // The cell below gets a text of its own, so that keys which reach it change something.
      await select(ROW + 1);
      await page.keyboard.type('other');
      await page.keyboard.press('Enter');
    },
    texts: {
      async 'a cell'() {
        await select(ROW);
        await page.keyboard.press('F2');
        isOpen = true;
      },
    },
    items: {
      async cell() {
        await select(ROW);
        // Enter stores the text and moves down, and the arrow returns to the cell, which is then
        // selected but not open.
        for (const key of [...WORD, 'Enter', 'ArrowUp']) await page.keyboard.press(key);
      },
    },
    itemKeys: ['delete', 'undo'],
    exceptions: [
      [/"편집 마치기"/, 'ends the editing'],
      [/^button "확대\/축소 button",/, 'adds a tab'],
      [/"합계"/, 'begins a formula'],
      // Known faults.
      [/Excel 파일로/, 'moves the cursor to the end of the open cell'],
      [/^button "더 보기", writing/, 'stays open after Escape, which cancels the text of the open cell instead'],
    ],
    finish: ['Enter'],
    async read() {
      // The database has the last change only after it was saved, so an earlier query could return
      // the old cells.
      await page.getByText('저장됨').first().waitFor();
      const rows = await cloud.sql<{ id: string; snapshot: WorkbookSnapshot }>('select id, snapshot from api.sheets');
      // The table can hold several documents, and the address contains the id of this one. If it
      // isn't found, there are no cells.
      const { cellData = {} } = rows.find(({ id }) => address.includes(id))?.snapshot.sheets.sheet1 ?? {};
      const cells = Object.entries(cellData).flatMap(([row, columns]) =>
        Object.entries(columns ?? {}).map(([column, cell]) => ({
          id: `${row}:${column}`,
          // Texts with several formats are stored as a document.
          text: String(cell?.v ?? recordOf(recordOf(cell?.p).body).dataStream ?? '').trim(),
          look: cell?.s,
        })),
      );
      // A cell that has only a format left counts as deleted.
      const filled = cells.filter(({ text }) => text);
      const id = `${ROW}:0`;
      // WORD stands in for the open cell until it has a stored text, which then counts instead. So
      // the text before is "oakfloor", and after typing and Enter it is what the database has.
      return isOpen && !filled.some((cell) => cell.id === id) ? [...filled, { id, text: WORD }] : filled;
    },
  };
}
