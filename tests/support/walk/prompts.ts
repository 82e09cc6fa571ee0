/** Texts beside a board that have controls of their own: AI prompts and comments. */
import { button } from '../pageActions.ts';
import type { TypingDesk } from '../typing/desk.ts';
import { walkedBoard } from './board.ts';
import type { WalkedEditor } from './walk.ts';

const FIELD = '[data-composer] textarea';

/**
 * Takes the opening, the items and the reading from the board, and adds the fields beside it. The
 * items only help to prepare a text here, so the returned list of items is empty.
 */
export function walkedPrompts(desk: TypingDesk): WalkedEditor {
  const { page } = desk;
  const { open, items, read, exceptions = [] } = walkedBoard(desk);
  async function comment(): Promise<void> {
    await button(page, '댓글').click();
    await page.mouse.click(600, 450);
    await page.locator(FIELD).waitFor();
  }
  return {
    open,
    texts: {
      async 'an AI prompt'() {
        await button(page, 'AI 생성').click();
        await page.locator(FIELD).waitFor();
      },
      async 'an AI prompt with an image'() {
        // If the board has no such item, nothing happens here, and the prompt opens as it does
        // without an image.
        await items.image?.();
        await button(page, 'AI 생성').click();
        await page.locator(FIELD).waitFor();
      },
      'a comment': comment,
      // A reply needs a comment that was sent, so one is written first. Its text is part of the
      // name of the button that opens it again.
      async 'a reply'() {
        await comment();
        await page.keyboard.type('wall');
        await page.keyboard.press('Enter');
        await button(page, /댓글: wall/).click();
        await page.locator(FIELD).waitFor();
      },
    },
    items: {},
    exceptions: [
      ...exceptions,
      [/"(만들기|보내기)"/, 'sends the text'],
      [/"(AI 생성|이미지 만들기)"/, 'selects the whole prompt'],
    ],
    // The objects of the board stay in the list, so that keys which change one of them instead of
    // the field are noticed. The fields follow with ids such as "text 0".
    async read() {
      const texts = await page
        .locator(FIELD)
        .evaluateAll((fields) => fields.map((field) => 'value' in field && field.value));
      return [...(await read()), ...texts.map((text, index) => ({ id: `text ${index}`, text: String(text) }))];
    },
  };
}
