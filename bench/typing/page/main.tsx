/**
 * Shows a page with `?blocks=2000`, a page with a table with `?pageTable=200`, or a table on a board with
 * `?boardTable=200`.
 */
import '@xyflow/react/dist/base.css';
import { createRoot } from 'react-dom/client';
import { createMemoryAssets } from '../../../src/renderer/board/assets/memoryAssets.ts';
import { createCanvas } from '../../../src/renderer/board/canvas/canvas.ts';
import { coreFeature } from '../../../src/renderer/board/coreFeature.ts';
import { BoardScreen } from '../../../src/renderer/board/screen/BoardScreen.tsx';
import { createMemoryBackEnd } from '../../../src/renderer/board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../../src/renderer/board/store/openBoard.ts';
import PageEditor from '../../../src/renderer/documents/pages/editor/PageEditor.tsx';
import { i18n, startTexts } from '../../../src/renderer/locales/index.ts';
import { languageSetting } from '../../../src/renderer/platform/language.ts';
import { UiProvider } from '../../../src/renderer/ui/UiProvider.tsx';
import { createTableNode } from '../../../src/shared/board/nodes/nodeFactories.ts';
import { createTable, EMPTY_CELL } from '../../../src/shared/board/table/tableModel.ts';
import type { PageBlock } from '../../../src/shared/pages/pageBlocks.ts';

/**
 * The number of rows comes from the address, but the columns are fixed. 200 rows therefore make
 * 2,000 cells, as many as the blocks of the large page.
 */
const COLUMNS = 10;
const TEXT = '벽체는 석고보드 두 겹으로 마감하고 걸레받이는 매립합니다.';

const wish = new URLSearchParams(location.search);
/**
 * The empty value is enough, because the benchmark waits for `body[data-ready]`, which only asks
 * whether the attribute exists.
 */
const ready = () => {
  document.body.dataset.ready = '';
};
const textBlock = (text: string): PageBlock => ({ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] });

/**
 * A missing parameter becomes 0, because `Number(null)` is 0. Without `pageTable` the page
 * therefore consists of paragraphs, and without `blocks` as well it is an empty list.
 */
function pageBlocks(): PageBlock[] {
  const rows = Number(wish.get('pageTable'));
  // The index at the start makes each paragraph different.
  if (!rows) return Array.from({ length: Number(wish.get('blocks')) }, (_, index) => textBlock(`${index} ${TEXT}`));
  const cellsOf = (row: number) =>
    Array.from({ length: COLUMNS }, (_, column) => ({
      type: 'tableCell',
      content: [{ type: 'text', text: `${row}-${column}`, styles: {} }],
    }));
  const table = { type: 'tableContent', rows: Array.from({ length: rows }, (_, row) => ({ cells: cellsOf(row) })) };
  // The table stands between two paragraphs, so the benchmark has to look for a `td` to type in a
  // cell and not in the first text.
  return [textBlock(TEXT), { type: 'table', content: table }, textBlock(TEXT)];
}

/**
 * Each cell gets its index as text, so that none is empty. The board is kept in memory, so neither
 * a server nor a file takes part in the measurement. The board id has to be the same for the board
 * and its back end.
 */
function createBoard() {
  const table = createTable(Number(wish.get('boardTable')), COLUMNS);
  const cells = table.cells.map((_, index) => ({ ...EMPTY_CELL, text: String(index) }));
  const node = createTableNode({ nodeId: 'table', position: { x: 80, y: 80 }, table: { ...table, cells } });
  const board = createOpenBoard({
    boardId: 'board_bench',
    backEnd: createMemoryBackEnd({ boardId: 'board_bench', body: { nodes: [{ ...node, id: 'table' }] } }),
  });
  return createCanvas({ board, assets: createMemoryAssets(), features: [coreFeature] });
}

// The texts are loaded before the first render, so that loading them can't cause further renders
// during typing.
await startTexts(languageSetting);
await i18n.loadNamespaces(['pages', 'estimate', 'canvas']);
const root = createRoot(document.getElementById('root') as HTMLElement);
if (wish.has('boardTable')) {
  root.render(
    <UiProvider>
      <BoardScreen canvas={createBoard()} />
    </UiProvider>,
  );
  // The board has no `onReady` like the page editor, so this only says that rendering was
  // requested. The benchmark's search for the cell then waits until it exists.
  ready();
} else {
  root.render(
    <UiProvider>
      <PageEditor blocks={pageBlocks()} editable boardId="board_bench" onChange={() => {}} onReady={ready} />
    </UiProvider>,
  );
}
