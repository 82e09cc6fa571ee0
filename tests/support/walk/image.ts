/*
 * Drives the image editor for a walk: it opens a new document, puts a text on the canvas and reads
 * the layers back as items. The text and the layer both begin with the same steps in write, and
 * the layer then gets WORD as its text and is left with Escape. Reading relies on that WORD, as
 * only a layer whose row shows it gets a look, made from its row and a digest of the canvas.
 */
import { button } from '../pageActions.ts';
import { openAddress, type TypingDesk } from '../typing/desk.ts';
import { WORD } from './nextKeys.ts';
import type { WalkedEditor } from './walk.ts';

const CANVAS = '[data-image-canvas]';
const PLACE = { x: 300, y: 250 };

export function walkedImage({ page, projectId }: TypingDesk): WalkedEditor {
  // The key comes before the click, as it decides what the click does on the canvas. The function
  // returns only when the textarea is there, so that the letters typed next have a field to go to.
  async function write(): Promise<void> {
    await page.keyboard.press('t');
    await page.locator(CANVAS).click({ position: PLACE });
    await page.locator(`${CANVAS} textarea`).waitFor();
  }
  return {
    async open() {
      await openAddress(page, `#/imageEditor?id=${projectId}`);
      await button(page, /^새 문서/).click();
      await button(page, '만들기').click();
      await page.locator(`${CANVAS}[aria-busy="false"]`).waitFor();
    },
    // Escape comes before Delete, as Delete in a text that is still open would only remove
    // letters.
    async empty() {
      await page.locator(CANVAS).focus();
      for (const key of ['Escape', 'Delete']) await page.keyboard.press(key);
    },
    texts: { text: write },
    items: {
      async layer() {
        // Escape must come before "v", which would be one more letter in the open text.
        await write();
        await page.keyboard.type(WORD);
        for (const key of ['Escape', 'v']) await page.keyboard.press(key);
      },
    },
    duplicate: 'Control+j',
    tool: '[data-tool][aria-pressed="true"]',
    exceptions: [
      [/^button "(oakfloor|배경)( 픽셀 편집)?"/, 'selects a layer'],
      [/^button "텍스트"/, 'finishes the text'],
      [/"(새 레이어|그룹화|복제|모두 선택|자유 변형)/, 'continues with another layer or selection'],
      [/"(맨 )?뒤로 보내기/, 'hides the layer behind the background'],
      [/"마스크 추가/, 'selects the mask'],
      [/"래스터화"/, 'turns the text into pixels'],
    ],
    read: () =>
      page.evaluate(
        async ([selector, word]) => {
          const room = document.querySelector(selector);
          // After two frames, all changes are drawn.
          await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
          const canvas = room?.querySelector('canvas');
          const pixels = canvas?.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height).data;
          // The digest puts all pixels into 32 bytes, so that a moved layer changes its look
          // without a long list of colors. If there is no canvas, the digest of no bytes is used,
          // which is the same each time.
          const digest = await crypto.subtle.digest('SHA-256', pixels ?? new Uint8Array());
          // The letters of an open text are in this field, so they go before the label of the
          // selected row. If the field is missing or empty, the label is used.
          const written = room?.querySelector('textarea')?.value;
          const rows = [...document.querySelectorAll<HTMLElement>('[data-layer]')].reverse();
          return rows.map((row) => ({
            id: row.dataset.layer ?? '',
            text: (row.dataset.selected && written) || row.textContent.trim(),
            // The canvas doesn't tell which layer has moved. Only one can.
            look: row.textContent.includes(word) ? row.outerHTML + new Uint8Array(digest).join() : '',
          }));
        },
        [CANVAS, WORD] as const,
      ),
  };
}
