/*
 * Puts items on a board with real keys and clicks, and brings each into one of two states: open
 * for writing, or selected. The second state builds on the first: it types a letter into the open
 * item and leaves it with Escape, while an image is pasted instead. Another shape stands apart as
 * a bystander and is put back whenever the board is emptied. `read` then gives the id, text and
 * markup of every item, so that states can be compared.
 */
import { createProject, type TypingDesk } from '../typing/desk.ts';
import type { WalkedEditor } from './walk.ts';

/** Below the toolbar of a selected item, and far from all controls. */
const PLACE = { x: 600, y: 450 };
const OTHER_PLACE = { x: 900, y: 700 };
/**
 * Leaves out text areas marked as waiting, so a cell that is merely selected doesn't count as
 * open.
 */
const EDITED = '[data-board-canvas] :is([contenteditable="true"], [data-cell] textarea:not([data-waiting]))';

export function walkedBoard({ page }: TypingDesk): WalkedEditor {
  async function add(tool: string, { x, y } = PLACE): Promise<void> {
    await page.keyboard.press(tool);
    await page.mouse.click(x, y);
  }
  const write = (tool: string) => async () => {
    await add(tool);
    // A new table only has a selected cell.
    if (tool === 'b') await page.keyboard.press('F2');
    await page.locator(EDITED).waitFor();
  };
  const select = (tool: string) => async () => {
    await write(tool)();
    await page.keyboard.press('a');
    // The first press finishes the text, and the item stays selected.
    await page.keyboard.press('Escape');
  };
  async function pasteImage(): Promise<void> {
    await page.mouse.move(PLACE.x, PLACE.y);
    await page.locator('[data-board-canvas]').evaluate(async (board) => {
      const surface = new OffscreenCanvas(300, 200);
      // Drawn in the browser, so that no image file is needed.
      surface.getContext('2d')?.fillRect(0, 0, 300, 200);
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([await surface.convertToBlob()], 'oak.png', { type: 'image/png' }));
      board.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    });
    await page.locator('.react-flow__node img').waitFor();
  }
  /** The keys must not reach this one. */
  async function addOther(): Promise<void> {
    await add('r', OTHER_PLACE);
    // One Escape only finishes the text and leaves the shape selected, so a second one follows.
    for (const key of ['Escape', 'Escape']) await page.keyboard.press(key);
  }
  return {
    async open() {
      await createProject(page);
      await addOther();
    },
    async empty() {
      await page.locator('[data-board-canvas]').focus();
      // The Escapes come first, or Control+a would select the characters of an open text instead
      // of the items.
      for (const key of ['Escape', 'Escape', 'Control+a', 'Delete']) await page.keyboard.press(key);
      await addOther();
    },
    texts: { text: write('t'), note: write('s'), shape: write('r'), cell: write('b') },
    items: { text: select('t'), note: select('s'), shape: select('r'), image: pasteImage },
    tool: '[data-tool-rail] [aria-pressed="true"]',
    exceptions: [
      [/"선택"/, 'finishes the text'],
      [/"잠금"/, 'finishes the text, and locked items stay'],
      [/"(선|화살표)"/, 'has no text'],
      [/"(자르기|매직 지우개)"/, 'covers the board'],
    ],
    // The text of a text area is read from its value, because its content in the document doesn't
    // follow typing. Non-breaking spaces become plain ones, and the cells of a table are joined
    // with `|`.
    read: () =>
      page.locator('.react-flow__node').evaluateAll((nodes) =>
        nodes.map((node) => ({
          id: node.getAttribute('data-id') ?? '',
          text: Array.from(
            node.querySelectorAll('[data-node-content], [data-cell] :is(textarea:not([data-waiting]), span)'),
            (part) => (part instanceof HTMLTextAreaElement ? part.value : part.textContent.replaceAll('\u00a0', ' ')),
          ).join('|'),
          look: node.outerHTML,
        })),
      ),
  };
}
