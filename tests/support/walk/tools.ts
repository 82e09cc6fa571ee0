/** The pages of the AI tools, each with a text that describes the result. */
import { openAddress, type TypingDesk } from '../typing/desk.ts';
import type { WalkedEditor } from './walk.ts';

const FIELD = 'form textarea:not([aria-hidden])';

export function walkedTools({ page }: TypingDesk): WalkedEditor {
  // Opens the page of the tool each time and empties its first field with keys. This removes a
  // text that is already there, and the focus stays in the field for the typing that follows.
  const write = (tool: string) => async () => {
    await openAddress(page, `#/ai/${tool}`);
    await page.locator(FIELD).first().click();
    await page.keyboard.press('Control+a');
    await page.keyboard.press('Delete');
  };
  return {
    open: () => openAddress(page, '#/home'),
    texts: { 'a scene': write('create'), 'a video': write('video') },
    items: {},
    exceptions: [
      [/"만들기"/, 'sends the text'],
      [/"실행 취소"/, 'restores a text that a preset has replaced'],
    ],
    // The ids are positions, so letters that reach another field of the form change another item.
    read: () =>
      page
        .locator(FIELD)
        .evaluateAll((fields) =>
          fields.map((field, index) => ({ id: String(index), text: (field as HTMLTextAreaElement).value })),
        ),
  };
}
