/** Boards: texts, notes and shapes on two boards of one project. */
import { setTimeout as wait } from 'node:timers/promises';
import type { BoardNode } from '../../../src/shared/board/model.ts';
import { seededRandom } from '../seededRandom.ts';
import { createDocument, createProject, openAddress, type TypingDesk } from './desk.ts';
import { runTyping, type TypingEditor, type TypingOptions } from './run.ts';
import { type Action, applyAction, emptySheets, type Kind, type State } from './textObjects.ts';
import { chooseAction, contentOf, nearest, sortedTexts } from './textPlaces.ts';
import { createTypist, type Stroke } from './typist.ts';

/** The window positions of the objects, beside the settings of the tools. Texts must not reach the next one. */
const COLUMNS = [356, 621, 886, 1148] as const;
const ROWS = [230, 470, 710] as const;
const PLACES = COLUMNS.length * ROWS.length;
/** For each kind, its tool, and the distance from the corner of a new object to the place that was clicked. */
const KINDS = {
  textNode: { kind: 'text', tool: 't', x: 4, y: 15 },
  stickerNode: { kind: 'note', tool: 's', x: 80, y: 80 },
  shapeNode: { kind: 'shape', tool: 'r', x: 80, y: 60 },
} as const satisfies Record<string, { kind: Kind; tool: string; x: number; y: number }>;
const TEXT_CORNER = { x: -KINDS.textNode.x, y: -KINDS.textNode.y };
const TEXT_WIDTH = 240;
/** From the place of a text to its first word. */
const INTO_WORD = 14;
const COPY_OFFSET = 24;
const REACTION_MS = 250;
const SHOWN_BOARD = '[data-board-canvas]:not([data-left]) .react-flow__viewport';

interface Point {
  x: number;
  y: number;
}

interface Board {
  id: string;
  address: string;
  /** The window position of the point (0, 0) of the board. */
  origin: Point;
}

/** The parts of a stored node, or of its element, that the model knows. */
interface SeenNode {
  type: string;
  position: Point;
  html: string;
}

const pointOf = (place: number, { x = 0, y = 0 }: Partial<Point> = {}): Point => ({
  x: (COLUMNS[place % COLUMNS.length] ?? 0) + x,
  y: (ROWS[Math.floor(place / COLUMNS.length)] ?? 0) + y,
});

export async function typeOnBoards(desk: TypingDesk, options: TypingOptions): Promise<string[]> {
  const { page, cloud } = desk;
  const typist = await createTypist(page, seededRandom(`${options.seed}/pauses`));
  let boards: readonly Board[] = [];
  let shown = 0;

  /** People begin a moment after they see the other board. */
  async function showBoard(next: number): Promise<void> {
    await page.locator('[data-board-canvas]').evaluate((element) => element.setAttribute('data-left', ''));
    await openAddress(page, boards[next]?.address ?? '');
    await page.locator(SHOWN_BOARD).waitFor({ state: 'attached' });
    await wait(REACTION_MS);
    shown = next;
  }

  function seenTexts(nodes: readonly SeenNode[], { origin }: Board): string[] {
    const texts = nodes.map(({ type, position, html }) => {
      const { kind, x, y } = KINDS[type as keyof typeof KINDS];
      const [column, row] = [origin.x + position.x + x, origin.y + position.y + y];
      const place = nearest(ROWS, row) * COLUMNS.length + nearest(COLUMNS, column);
      return { kind, place, text: textOfHtml(html) };
    });
    return sortedTexts(texts);
  }

  async function readBoards(): Promise<string[][]> {
    const rows = await cloud.sql<{ id: string; nodes: BoardNode[] }>(
      'select id, nodes_json as nodes from board_canvases where id = any($1)',
      [boards.map(({ id }) => id)],
    );
    return boards.map((board) => {
      const nodes = rows.find(({ id }) => id === board.id)?.nodes ?? [];
      return seenTexts(
        nodes.map(({ type, position, data }) => ({ type, position, html: String(data.textHtml ?? '') })),
        board,
      );
    });
  }

  const editor: TypingEditor<State, Action> = {
    async open() {
      // A project can't have a new board for each round.
      await openAddress(page, '#/home');
      const projectId = await createProject(page);
      await createDocument({ ...desk, projectId }, '새 보드');
      await page.locator(SHOWN_BOARD).waitFor({ state: 'attached' });
      const { x = 0, y = 0 } = (await page.locator(SHOWN_BOARD).boundingBox()) ?? {};
      const rows = await cloud.sql<{ id: string }>(
        'select id from board_canvases where board_id = $1 order by created_at',
        [projectId],
      );
      boards = rows.map(({ id }) => ({ id, address: `#/board?id=${projectId}&canvas=${id}`, origin: { x, y } }));
      shown = 1;
      return emptySheets(boards.length);
    },
    choose: (state, random) => chooseAction(state, random, PLACES),
    apply: applyAction,
    async perform(action, state) {
      if ('show' in action) return showBoard(action.show);
      if ('pasteAt' in action) {
        const { x, y } = pointOf(action.pasteAt, pasteOffset(state));
        await page.mouse.move(x, y);
      }
      await typist.send(strokesOf(action, state));
    },
    contentOf,
    async readScreen() {
      const nodes = await page.locator('.react-flow__node').evaluateAll((elements) =>
        elements.flatMap((element): SeenNode | [] => {
          const { e: x, f: y } = new DOMMatrix(getComputedStyle(element).transform);
          const words = element.querySelector<HTMLElement>('[data-node-content]');
          const kinds = { shapeNode: 'svg', stickerNode: '[data-shape]' };
          const [type = 'textNode'] = Object.entries(kinds).find(([, part]) => element.querySelector(part)) ?? [];
          // An empty text disappears when the user leaves it.
          if (type === 'textNode' && words?.isContentEditable && !words.textContent?.trim()) return [];
          return { type, position: { x, y }, html: words?.innerHTML ?? '' };
        }),
      );
      const board = boards[shown];
      return board && (await readBoards()).with(shown, seenTexts(nodes, board));
    },
    async readStored() {
      await page.keyboard.press('Escape');
      return readBoards();
    },
  };
  return runTyping(editor, options);
}

function strokesOf(action: Action, { sheets, shown }: State): readonly Stroke[] {
  const { open = null, waiting = null, selected = [], objects = [] } = sheets[shown] ?? {};
  if ('type' in action) return [{ text: action.type }];
  if ('press' in action) return [action.press];
  if ('create' in action) {
    const tool = Object.values(KINDS).find(({ kind }) => kind === action.create)?.tool ?? '';
    return [...(open || waiting ? ['Escape'] : []), tool, { at: pointOf(action.at) }];
  }
  if ('click' in action) {
    const isOnObject = objects.some(({ place }) => place === action.click);
    // A double click puts the corner of a new text there, and not its first letter.
    const at = pointOf(action.click, isOnObject ? { x: INTO_WORD } : TEXT_CORNER);
    return [{ at, count: action.isDouble ? 2 : 1 }];
  }
  if ('duplicateTo' in action) {
    const { place = 0 } = objects.find(({ id }) => id === selected[0]) ?? {};
    const at = pointOf(place, { x: COPY_OFFSET + INTO_WORD, y: COPY_OFFSET });
    return ['Control+d', { at, to: pointOf(action.duplicateTo, { x: INTO_WORD }) }];
  }
  return ['Control+v'];
}

/** A copied object is pasted with its middle under the pointer, and a copied text with its corner. */
function pasteOffset({ copied }: State): Partial<Point> {
  if (!copied?.object) return TEXT_CORNER;
  return copied.object.kind === 'text' ? { x: TEXT_WIDTH / 2 } : {};
}

function textOfHtml(html: string): string {
  const entities: Readonly<Record<string, string>> = { '&nbsp;': ' ', '&amp;': '&', '&lt;': '<', '&gt;': '>' };
  return html
    .replace(/<(br|div|p|li)[^>]*>/g, '\n')
    .replace(/<[^>]+>/g, '')
    .replace(/&\w+;/g, (entity) => entities[entity] ?? entity);
}
