/** Slides: texts on several pages. */
import { type LooseRecord, listOf, recordOf, textOf } from '../../../src/shared/records/looseValues.ts';
import { seededRandom } from '../seededRandom.ts';
import { openAddress, type TypingDesk } from './desk.ts';
import { runTyping, type TypingEditor, type TypingOptions } from './run.ts';
import { type Action, applyAction, emptySheets, type Habits, type State } from './textObjects.ts';
import { chooseAction, contentOf, nearest, sortedTexts } from './textPlaces.ts';
import { createTypist, type Stroke } from './typist.ts';

/** The places of the texts on the page. */
const COLUMNS = [100, 620, 1140] as const;
const ROWS = [80, 360, 640, 920] as const;
const PAGE = { width: 1684, height: 1190 };
const PAGES = 3;
const MARGIN = 80;
const HABITS: Habits = {
  kinds: ['text'],
  places: COLUMNS.length * ROWS.length,
  openingKeys: [],
  doubleClickCreates: false,
  clickOpensSelected: true,
  keepsHistory: false,
  undoesWords: false,
  pastesInPlace: true,
};
/** From the corner of a text into its first word. */
const INTO_WORD = { x: 30, y: 24 };
const COPY_OFFSET = 24;
const READY = '[data-slide-stage][aria-busy="false"]';

interface Point {
  x: number;
  y: number;
}

export async function typeOnSlides(desk: TypingDesk, options: TypingOptions): Promise<string[]> {
  const { page, program, projectId } = desk;
  const typist = await createTypist(page, seededRandom(`${options.seed}/pauses`));
  let documentId = '';
  let pageIds: readonly string[] = [];
  let shown = 0;
  let zoom = 1;
  let corner: Point = { x: 0, y: 0 };

  const thumbnails = page.locator('[data-page-id]');
  const pointOf = (place: number, by: Point = INTO_WORD): Point => ({
    x: corner.x + ((COLUMNS[place % COLUMNS.length] ?? 0) + by.x) * zoom,
    y: corner.y + ((ROWS[Math.floor(place / COLUMNS.length)] ?? 0) + by.y) * zoom,
  });

  async function createSlides(): Promise<void> {
    await openAddress(page, `#/project?id=${projectId}`);
    await page.getByRole('button', { name: '새 슬라이드', exact: true }).first().click();
    await page.getByRole('menuitem', { name: '빈 슬라이드' }).click();
    await page.locator(READY).waitFor();
    for (let count = 2; count <= PAGES; count += 1) {
      await page.getByRole('button', { name: '쪽 추가', exact: true }).click();
      await thumbnails.nth(count - 1).waitFor();
      await page.locator(READY).waitFor();
    }
    pageIds = await thumbnails.evaluateAll((items) => items.map((item) => item.getAttribute('data-page-id') ?? ''));
    documentId = new URLSearchParams(new URL(page.url()).hash.split('?')[1]).get('document') ?? '';
    const { x = 0, y = 0, width = 0, height = 0 } = (await page.locator(READY).boundingBox()) ?? {};
    zoom = Math.min((width - MARGIN) / PAGE.width, (height - MARGIN) / PAGE.height);
    corner = { x: x + (width - PAGE.width * zoom) / 2, y: y + (height - PAGE.height * zoom) / 2 };
  }

  async function showPage(next: number, isTyping: boolean): Promise<void> {
    const tile = await thumbnails.nth(next).boundingBox();
    if (tile && (isTyping || Math.abs(next - shown) > 1)) {
      await typist.send([{ at: { x: tile.x + tile.width / 2, y: tile.y + tile.height / 2 } }]);
    } else await typist.send([next > shown ? 'PageDown' : 'PageUp']);
    shown = next;
  }

  function strokesOf(action: Action, { sheets, shown }: State): readonly Stroke[] {
    const { open = null, selected = [], objects = [] } = sheets[shown] ?? {};
    if ('type' in action) return [{ text: action.type }];
    if ('press' in action) return [action.press];
    if ('create' in action) return [...(open ? ['Escape'] : []), 't', { at: pointOf(action.at, { x: 0, y: 0 }) }];
    if ('click' in action) return [{ at: pointOf(action.click), count: action.isDouble ? 2 : 1 }];
    if ('duplicateTo' in action) {
      const { place = 0 } = objects.find(({ id }) => id === selected[0]) ?? {};
      const grip = { x: INTO_WORD.x + COPY_OFFSET, y: INTO_WORD.y + COPY_OFFSET };
      return ['Control+d', { at: pointOf(place, grip), to: pointOf(action.duplicateTo) }];
    }
    return ['Control+v'];
  }

  function seenTexts(objects: readonly LooseRecord[]): string[] {
    const texts = objects.map(({ left, top, text }) => {
      const place = nearest(ROWS, Number(top)) * COLUMNS.length + nearest(COLUMNS, Number(left));
      return { kind: 'text' as const, place, text: textOf(text) };
    });
    return sortedTexts(texts);
  }

  async function readPages(): Promise<string[][]> {
    const place = { documentSpace: { kind: 'personal' }, id: documentId };
    const answers = await Promise.all(
      pageIds.map((pageId) => program.invoke('drawing-document:load', { ...place, pageId })),
    );
    return answers.map((answer) => {
      if (!answer.ok) throw new Error(answer.error);
      const objects = listOf(answer.document.page.overlayJson.objects).map(recordOf);
      // An empty text disappears when the user leaves it.
      return seenTexts(options.isStepwise ? objects.filter(({ text }) => textOf(text).trim()) : objects);
    });
  }

  /** The page is drawn on a canvas, so its texts are copied. */
  async function readCanvas(): Promise<string[]> {
    await page.evaluate(() => navigator.clipboard.writeText(''));
    for (const key of ['Escape', 'Control+a', 'Control+c']) await page.keyboard.press(key);
    const content = await page.evaluate(async () => {
      const [item] = await navigator.clipboard.read();
      const html = item?.types.includes('text/html') ? await (await item.getType('text/html')).text() : '';
      return /data-slide-content="([^"]+)"/.exec(html)?.[1] ?? '';
    });
    const { objects } = recordOf(content && JSON.parse(decodeURIComponent(content)));
    return seenTexts(listOf(objects).map(recordOf));
  }

  const editor: TypingEditor<State, Action> = {
    async open() {
      await createSlides();
      shown = PAGES - 1;
      return emptySheets(PAGES);
    },
    choose: (state, random) => chooseAction(state, random, HABITS),
    apply: (state, action) => applyAction(state, action, HABITS),
    async perform(action, state) {
      if ('show' in action) return showPage(action.show, state.sheets[state.shown]?.open !== null);
      // People click on a text when they see it, but begin a new one at once.
      if (!('create' in action || 'type' in action)) await page.locator(READY).waitFor();
      await typist.send(strokesOf(action, state));
    },
    contentOf,
    async readScreen() {
      await page.locator(READY).waitFor();
      // Copying would end the text in which the next action types.
      return options.isStepwise ? readPages() : (await readPages()).with(shown, await readCanvas());
    },
    readStored: readPages,
  };
  return runTyping(editor, options);
}
