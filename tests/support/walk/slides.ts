/*
 * Drives the slide editor for a walk: it opens an empty slide, draws objects on it with the keys
 * of the tools, and reads them from the saved document. Small functions build on each other: draw
 * places an object, write goes on until a textarea has the focus, and select until the side panel
 * has a heading. They return functions, so nothing is drawn before a text or item is started.
 * Reading waits until the drawing is saved, as it asks the program and not the screen.
 */
import { type LooseRecord, listOf, recordOf } from '../../../src/shared/records/looseValues.ts';
import { button } from '../pageActions.ts';
import { openAddress, type TypingDesk } from '../typing/desk.ts';
import type { WalkedEditor } from './walk.ts';

const STAGE = '[data-slide-stage]';
const AT = { x: 300, y: 300 };

export function walkedSlides(desk: TypingDesk): WalkedEditor {
  const { page, program } = desk;

  async function click({ isDouble = false } = {}): Promise<void> {
    // The mouse counts from the corner of the window, so the position of the stage is added. With
    // the stage at 200, 100, the click is at 500, 400.
    const { x = 0, y = 0 } = (await page.locator(STAGE).boundingBox()) ?? {};
    await page.mouse.click(x + AT.x, y + AT.y, { clickCount: isDouble ? 2 : 1 });
  }

  const draw = (tool: string) => async () => {
    await page.keyboard.press(tool);
    await click();
  };
  // Some objects need a further step before they can be written in, such as a second click for a
  // table or a double click for a shape. The wait at the end keeps the typing from starting before
  // the field has the focus.
  const write =
    (tool: string, open = async () => {}) =>
    async () => {
      await draw(tool)();
      await open();
      await page.waitForFunction(() => document.activeElement?.matches('textarea'));
    };
  const select = (tool: string) => async () => {
    await draw(tool)();
    await page.getByRole('complementary').getByRole('heading').first().waitFor();
  };

  async function openMaster(): Promise<void> {
    // The button is a toggle, so a click while the master page is open would leave it again.
    const isOpen = (await button(page, '마스터').getAttribute('aria-pressed')) === 'true';
    if (!isOpen) await button(page, '마스터').click();
    await page.locator('button[aria-label="마스터"][aria-pressed="true"]').waitFor();
  }

  async function read(): Promise<LooseRecord[]> {
    await page.locator('[data-drawing-status="saved"]').waitFor({ timeout: 5_000 });
    // The query is behind the "#", where the search part of the URL doesn't have it. From
    // "#/a?document=7", this takes "7".
    const id = new URLSearchParams(new URL(page.url()).hash.split('?')[1]).get('document') ?? '';
    const answer = await program.invoke('drawing-document:load', { documentSpace: { kind: 'personal' }, id });
    if (!answer.ok) throw new Error(answer.error);
    const { overlayJson, masterPage } = answer.document;
    const onMaster = listOf(masterPage.overlayJson.objects).filter((object) => !recordOf(object).sornMasterBinding);
    // The objects of the master page are added to those of the slide, so a text written on either
    // of them is found.
    return [...listOf(overlayJson.objects), ...onMaster].map(recordOf);
  }

  return {
    async open() {
      await openAddress(page, `#/project?id=${desk.projectId}`);
      await button(page, '새 슬라이드').first().click();
      await page.getByRole('menuitem', { name: '빈 슬라이드' }).click();
      await page.locator(`${STAGE}[aria-busy="false"]`).waitFor();
    },
    async empty() {
      await page.locator(STAGE).focus();
      // Escape goes first, as Control+a in an open text would select its letters and not the
      // objects.
      for (const key of ['Escape', 'Escape', 'Control+a', 'Delete']) await page.keyboard.press(key);
    },
    texts: {
      text: write('t'),
      'a cell': write('b', click),
      callout: write('c'),
      bubble: write('s'),
      shape: write('r', () => click({ isDouble: true })),
      'the master page': () => openMaster().then(write('t')),
    },
    items: { rect: select('r'), table: select('b'), stamp: select('y') },
    exceptions: [
      [/"(새 문서|다른 이름으로 저장|쪽 추가|마스터|마치기)"/, 'shows another page'],
      [/^menuitem "복제"/, 'shows the copy of the page'],
      [/"실행 취소"/, 'undoes the typing'],
      [/"다른 색"/, 'opens the color picker of the system'],
      [/"잠금"/, 'finishes the text, and locked objects stay'],
    ],
    tool: '[role="toolbar"] [aria-pressed="true"]',
    // The look is everything but the id and the text. The cells of a table are in both, as textOf
    // needs them too.
    read: async () =>
      (await read()).map(({ id, text, ...look }) => ({ id: String(id), text: textOf({ text, ...look }), look })),
  };
}

/**
 * Takes the text of the object or else its memo, even if that is empty. Other objects get the
 * texts of their cells and of the objects in them, one level deep: "a", none and "b" become
 * "a||b".
 */
function textOf({ text, sornTable, sornReview, objects }: LooseRecord): string {
  const own = text ?? recordOf(sornReview).memo;
  if (typeof own === 'string') return own;
  return [...listOf(recordOf(sornTable).cells), ...listOf(objects)].map((part) => recordOf(part).text ?? '').join('|');
}
