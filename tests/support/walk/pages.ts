/*
 * Drives the page editor for a walk, with a new page for each text. The blocks are created through
 * the program and not by typing, then the page is opened by its id and one of its texts is
 * clicked. Most texts are empty and have filled neighbors, so that read, which lists the title,
 * the blocks, the cells and the fields in one row, shows when keys went to the wrong place.
 */
import { openAddress, type TypingDesk } from '../typing/desk.ts';
import type { WalkedEditor } from './walk.ts';

const TITLE = '[data-page-detail] textarea';
const EDITOR = '.bn-editor[contenteditable="true"]';

const words = (text: string) => (text ? [{ type: 'text', text, styles: {} }] : []);
/**
 * The second of the three blocks is empty, and "nth=1" finds it, as it counts from 0.
 */
const lines = (type: string) => ['above', '', 'below'].map((text) => ({ type, content: words(text) }));
/**
 * Three rows of three cells. Counted from 0 along the rows, cell 4 is the second one of the second
 * row, which is empty and has cells on all sides.
 */
const table = {
  type: 'table',
  content: {
    type: 'tableContent',
    rows: ['left', '', 'right'].map((text) => ({
      cells: [text, '', 'other'].map((cell) => ({ type: 'tableCell', content: words(cell) })),
    })),
  },
};

export function walkedPages({ program, page, projectId }: TypingDesk): WalkedEditor {
  /** Opens a page with these blocks and clicks into one of its texts. */
  const write = (blocks: unknown[], text: string) => async () => {
    const answer = await program.invoke('pages:create', { boardId: projectId, title: '', initialContent: blocks });
    const id = 'page' in answer ? answer.page?.id : '';
    await openAddress(page, `#/pages?id=${projectId}&page=${id}`);
    // The title waits for the editor as well, so the click comes only after the editor can be
    // written in.
    await page.locator(EDITOR).waitFor();
    await page.locator(text).click();
  };
  return {
    async open() {
      await openAddress(page, `#/pages?id=${projectId}`);
    },
    texts: {
      paragraph: write(lines('paragraph'), `${EDITOR} .bn-inline-content >> nth=1`),
      list: write(lines('bulletListItem'), `${EDITOR} .bn-inline-content >> nth=1`),
      cell: write([table], `${EDITOR} td >> nth=4`),
      estimate: write([{ type: 'estimate' }], '[data-field="items.0.d"]'),
      title: write(lines('paragraph'), TITLE),
    },
    items: {},
    exceptions: [[/^menuitem "(표|구분선|콜아웃|페이지 나누기)"/, 'continues in or below the new block']],
    read: () =>
      page.evaluate(
        ([title, editor]) => {
          // A table cell with fields in it is left out, as its fields are listed themselves.
          // Otherwise one letter would change two items, and it would look as if the keys had
          // reached another one too.
          const parts = `${title}, ${editor} :is(.bn-inline-content, td:not(:has([data-field])), [data-field])`;
          // The id is the position, so a block that is added or removed also changes the ids after
          // it. Editable elements can hold a typed space as a no-break space, which would not
          // equal the space in the expected text.
          return Array.from(document.querySelectorAll<HTMLElement>(parts), (part, index) => ({
            id: String(index),
            text: 'value' in part ? String(part.value) : part.textContent.replaceAll('\u00a0', ' '),
          }));
        },
        [TITLE, EDITOR] as const,
      ),
  };
}
