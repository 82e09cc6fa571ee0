/*
 * Drives the editor of tours for a walk. Its window is opened once from the main page, before the
 * result is returned, and all later steps use that window. Opening a tour adds a panorama and a
 * first point, and the texts and items then add a second one elsewhere, so that keys which reach
 * the wrong point are noticed. The reading joins each point with what the side panel shows about
 * the selected one.
 */
import sharp from 'sharp';
import { button } from '../pageActions.ts';
import { openAddress, type TypingDesk } from '../typing/desk.ts';
import type { WalkedEditor } from './walk.ts';

const PANORAMA = 'main [data-shown]';

/** Tours have a window of their own. */
export async function walkedTours({ program, page: main }: TypingDesk): Promise<WalkedEditor> {
  const create = { width: 256, height: 128, channels: 3, background: '#804020' } as const;
  // The picture is made here, so no file is needed. It is twice as wide as it is high, as
  // panoramas of a full sphere are.
  const buffer = await sharp({ create }).png().toBuffer();
  await openAddress(main, '#/home');
  await button(main, 'VR 투어').click();
  const page = await program.page('vrBuilder');
  await page.setViewportSize({ width: 1400, height: 900 });
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const title = page.getByRole('textbox', { name: '제목', exact: true });

  // The field for the title appears with the new point, so waiting for it makes sure that the
  // panel is ready.
  async function addPoint(position: { x: number; y: number }): Promise<void> {
    await button(page, '정보').click();
    await page.locator(PANORAMA).click({ position });
    await title.waitFor();
  }
  const write = (field: string) => async () => {
    await addPoint({ x: 300, y: 300 });
    await page.getByRole('textbox', { name: field, exact: true }).click();
  };
  // The page of the desk is the main window, so this one has to be passed on.
  return {
    page,
    async open() {
      await button(page, '새 투어').click();
      // The waiting starts before the click, as the event could otherwise be over before anything
      // listens for it. It is awaited only after the click that causes it.
      const chooser = page.waitForEvent('filechooser');
      await button(page, '파노라마 추가').first().click();
      await (await chooser).setFiles({ name: 'Hall.png', mimeType: 'image/png', buffer });
      await page.locator(PANORAMA).waitFor();
      // This point is away from the one at 300, 300, which the texts and items add later.
      await addPoint({ x: 500, y: 500 });
    },
    texts: { 'a title': write('제목'), 'a description': write('설명') },
    items: { hotspot: () => addPoint({ x: 300, y: 300 }) },
    exceptions: [
      [/"(굵게|기울임|밑줄|목록|.+ 정렬)", writing in a title/, 'is for the description'],
      [/"(미리보기|전체 화면)"/, 'shows the tour'],
      // A known fault.
      [/"옆에서 떼어 내기"/, 'moves the text field, which loses the keyboard'],
    ],
    tool: 'main fieldset [aria-pressed="true"]',
    itemKeys: ['delete', 'undo'],
    read: () =>
      page.evaluate(() =>
        Array.from(document.querySelectorAll<HTMLElement>('main [data-editing]:has(> button)'), (point, index) => {
          // The panel shows the texts of the selected point.
          const fields = point.dataset.selected
            ? document.querySelectorAll<HTMLInputElement>('aside :is([aria-label="설명"], input:not([type]))')
            : [];
          // Elements that are no inputs have no value, so their text is used. An empty input keeps
          // its empty value.
          const texts = Array.from(fields, ({ value, textContent }) => value ?? textContent.replaceAll('\u00a0', ' '));
          // Inputs give whether they are checked, which is false for text fields, so typing there
          // doesn't change the settings.
          const settings = Array.from(document.querySelectorAll('aside :is([aria-pressed], input)'), (setting) =>
            'checked' in setting ? setting.checked : setting.ariaPressed,
          );
          // The point in the panel is called "shown", and others have their position. With two
          // points and the second one selected, the ids are "0" and "shown", and after it is
          // deleted, "0" is left as it was. The settings belong to the selected point, so they are
          // left out for others.
          return {
            id: fields.length > 0 ? 'shown' : String(index),
            text: texts.join('|'),
            look: [point.innerHTML, point.dataset.selected && settings],
          };
        }),
      ),
  };
}
