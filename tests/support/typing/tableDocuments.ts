/** Where tables are on the screen of boards and pages, and what the screen and the server contain. */
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { PageBlock } from '../../../src/shared/pages/pageBlocks.ts';
import { type LooseRecord, listOf, recordOf } from '../../../src/shared/records/looseValues.ts';
import { createDocument, openAddress, type TypingDesk } from './desk.ts';
import type { Cells } from './tableModel.ts';

export interface Point {
  x: number;
  y: number;
}

export interface TableDocument {
  /** Creates a document with an empty table, and returns its cells. */
  create(): Promise<Cells>;
  /** Opens another document and comes back. */
  leaveAndReturn(): Promise<void>;
  /**
   * Rows and columns count from 0.
   */
  pointOf(row: number, column: number): Promise<Point>;
  /** A free place. */
  beside(): Promise<Point>;
  readScreen(): Promise<unknown>;
  readStored(): Promise<unknown>;
}

/** What else is in the document is added to the last row. Letters that go astray would be there. */
const withOthers = (cells: Cells, others: readonly string[]): Cells => (others.length ? [...cells, others] : cells);

const emptyCells = (rows: number, columns: number): Cells =>
  Array.from({ length: rows }, () => Array.from({ length: columns }, () => ''));

function cellsOfModel(value: unknown): Cells {
  const { rows, columns, cells } = recordOf(value);
  // The stored cells are one flat list, row after row. With 3 columns, row 1 and column 2 is the
  // cell at 1 * 3 + 2 = 5. A cell without text becomes an empty string.
  return emptyCells(Number(rows), Number(columns)).map((line, row) =>
    line.map((_, column) => String(recordOf(listOf(cells)[row * Number(columns) + column]).text ?? '')),
  );
}

export function boardTable(desk: TypingDesk): TableDocument {
  const { page, cloud } = desk;
  const node = '.react-flow__node';
  const shown = `${node} [data-cell]`;
  const documents = openDocuments(desk, { button: '새 보드', table: shown });

  async function clear(): Promise<void> {
    // The click beside the table leaves an open cell. Otherwise Control+a would select the text in
    // the cell and not the objects.
    const { x, y } = await below(page, node);
    await page.mouse.click(x, y);
    for (const key of ['Control+a', 'Delete']) await page.keyboard.press(key);
    // Without this, create could take the old table for the new one when it waits for the first
    // cell.
    await page.locator(node).first().waitFor({ state: 'detached' });
  }

  return {
    async create() {
      // A project can only have a few boards.
      if (await page.locator(node).count()) await clear();
      else await documents.create();
      await page.locator('[data-board-canvas]').waitFor();
      await page.keyboard.press('b');
      await page.mouse.click(500, 260);
      await page.locator(shown).first().waitFor();
      // The size isn't read from the screen, so it must match the table that the tool draws.
      return emptyCells(3, 3);
    },
    leaveAndReturn: documents.leaveAndReturn,
    pointOf: (row, column) => middleOf(page, `${node} [data-cell="${row}:${column}"]`),
    beside: () => below(page, node),
    async readScreen() {
      // This function runs in the browser, where the constants above don't exist, so the selectors
      // are written out again.
      const [cells, count] = await page.evaluate(() => {
        // An open cell is read from its textarea, and any other from its span. An open cell whose
        // text was deleted gives an empty string and doesn't fall through to the span.
        const read = (cell: Element) =>
          cell.querySelector<HTMLTextAreaElement>('textarea:not([data-waiting])')?.value ??
          cell.querySelector('span')?.textContent ??
          '';
        const found = [...document.querySelectorAll<HTMLElement>('.react-flow__node [data-cell]:not([data-awaited])')];
        // The part before the colon is the row, so 1:0 and 1:2 end up in the same line.
        const rows = Map.groupBy(found, ({ dataset }) => dataset.cell?.split(':')[0]);
        return [
          [...rows.values()].map((line) => line.map(read)),
          document.querySelectorAll('.react-flow__node').length,
        ] as const;
      });
      // The table itself is one object. Any other number, even 0, adds a row such as "2 objects",
      // which makes the difference visible.
      return withOthers(cells, count === 1 ? [] : [`${count} objects`]);
    },
    async readStored() {
      // The newest board is the one with the table, because openDocuments creates the other
      // document first.
      const [row] = await cloud.sql<{ nodes: { data: LooseRecord }[] }>(
        'select nodes_json as nodes from board_canvases order by created_at desc limit 1',
      );
      const [table, ...others] = row?.nodes ?? [];
      return withOthers(
        cellsOfModel(table?.data.table),
        others.map((node) => JSON.stringify(node.data)),
      );
    },
  };
}

export function pageTable(desk: TypingDesk): TableDocument {
  const { page, cloud } = desk;
  const shown = '.bn-editor table';
  const documents = openDocuments(desk, { button: '새 페이지', table: shown });
  return {
    async create() {
      await documents.create();
      await page.locator('[data-page-detail] textarea').click();
      await page.keyboard.press('Enter');
      // The slash command only works in the editor, so typing waits until the focus has left the
      // title.
      await page.locator('.bn-editor:focus').waitFor();
      await page.keyboard.type('/표');
      await page.locator('.bn-suggestion-menu-item').filter({ hasText: /^표/ }).first().click();
      await page.locator(shown).waitFor();
      // Nobody clicks into a table in the moment in which it appears.
      await wait(300);
      return readShownCells(page);
    },
    leaveAndReturn: documents.leaveAndReturn,
    // The selector counts from 1. The click lands 12 pixels from the right edge, because the model
    // expects the caret at the end of the text after a click.
    pointOf: (row, column) =>
      middleOf(page, `${shown} tr:nth-child(${row + 1}) > :nth-child(${column + 1})`, { fromRight: 12 }),
    beside: () => below(page, shown),
    readScreen: () => readShownCells(page),
    async readStored() {
      const [row] = await cloud.sql<{ content: PageBlock[] }>(
        'select content from pages order by created_at desc limit 1',
      );
      const table = row?.content.find(({ type }) => type === 'table');
      // A text may be stored in several parts, so "tile" and " 12" are joined to "tile 12".
      const textIn = (content: unknown) =>
        listOf(content)
          .map((part) => String(recordOf(part).text ?? ''))
          .join('');
      // A cell is either the list of its parts or a record that has this list as its content.
      const cells = listOf(recordOf(table?.content).rows).map((line) =>
        listOf(recordOf(line).cells).map((cell) => textIn(Array.isArray(cell) ? cell : recordOf(cell).content)),
      );
      return withOthers(
        cells,
        (row?.content ?? []).flatMap(({ content }) => textIn(content) || []),
      );
    },
  };
}

function readShownCells(page: Page): Promise<Cells> {
  return page.evaluate(() => {
    const rows = [...document.querySelectorAll<HTMLTableRowElement>('.bn-editor table tr')];
    const others = [...document.querySelectorAll('.bn-editor .bn-inline-content')].flatMap(
      (line) => line.textContent || [],
    );
    // Lines without text are left out, as in readStored, so an empty paragraph adds no row.
    return [...rows.map(({ cells }) => [...cells].map((cell) => cell.textContent)), ...(others.length ? [others] : [])];
  });
}

/** Documents whose tables are elements of the page. */
function openDocuments(desk: TypingDesk, { button, table }: { button: string; table: string }) {
  const { page } = desk;
  let [address, other] = ['', ''];
  return {
    async create(): Promise<void> {
      // Created once and kept for later calls. It must come before the document with the table,
      // since readStored takes the newest one.
      other ||= await createDocument(desk, button);
      address = await createDocument(desk, button);
    },
    // Needs a call of create before, which sets both addresses.
    async leaveAndReturn(): Promise<void> {
      await openAddress(page, other);
      // The table has to be gone before the return. Otherwise the last wait could be satisfied by
      // the table that was there all along.
      await page.locator(table).first().waitFor({ state: 'detached' });
      await openAddress(page, address);
      await page.locator(table).first().waitFor();
    },
  };
}

async function middleOf(page: Page, selector: string, { fromRight = 0 } = {}): Promise<Point> {
  const { x, y, width, height } = await boxOf(page, selector);
  // With fromRight at 0 the point is the middle. A cell at x 300 with a width of 120 gives 360, or
  // 408 with a fromRight of 12.
  return { x: fromRight ? x + width - fromRight : x + width / 2, y: y + height / 2 };
}

async function below(page: Page, selector: string): Promise<Point> {
  const { x, y, height } = await boxOf(page, selector);
  return { x: x + 20, y: y + height + 80 };
}

/**
 * It has no size, so middleOf gives exactly 700, 700, and below gives 720, 780.
 */
const FREE_PLACE = { x: 700, y: 700, width: 0, height: 0 };
const PATIENCE_MS = 5_000;

/** If a row never appears on the screen, the round ends with a difference. */
async function boxOf(page: Page, selector: string) {
  const element = page.locator(selector).first();
  // Tries again about every 50 ms for up to 5 seconds. The short timeout for the box keeps a
  // single try from using up this time, and a failed try counts as no box.
  for (const endAt = Date.now() + PATIENCE_MS; Date.now() < endAt; await wait(50)) {
    // An element that is just being replaced has no box.
    const box = (await element.count()) ? await element.boundingBox({ timeout: 100 }).catch(() => null) : null;
    if (box) return box;
  }
  return FREE_PLACE;
}
