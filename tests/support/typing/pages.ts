/** Pages: writing in blocks of all kinds, and quick changes between two pages. */
import type { PageBlock } from '../../../src/shared/pages/pageBlocks.ts';
import { listOf } from '../../../src/shared/records/looseValues.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';
import { createDocument, type TypingDesk } from './desk.ts';
import {
  describeStored,
  pointAt,
  pointAtCheckBox,
  pointAtLine,
  readShownPage,
  TITLE,
  waitForText,
} from './pageScreen.ts';
import {
  blockAt,
  currentLine,
  emptyPage,
  insert,
  isOnEmptyLine,
  isSelected,
  linesOf,
  PAGE_KEYS,
  type PageText,
  withCaret,
  withKind,
} from './pageText.ts';
import { runTyping, type TypingOptions } from './run.ts';
import { createTypist, type Stroke } from './typist.ts';

interface State {
  /** The shown page. */
  now: PageText;
  shown: number;
  /** What each page contained when it was last opened or left. */
  pages: readonly (PageText & { title: string })[];
  copied: PageText | null;
}

type Action =
  | { type: 'write' | 'title' | 'copy elsewhere'; text: string }
  | { type: 'press'; key: keyof typeof PAGE_KEYS }
  | { type: 'begin'; kind: string; keys: string; text: string }
  | { type: 'go to line' | 'select to line' | 'click'; line: number }
  | { type: 'check'; block: number; text: string }
  | { type: 'undo and redo'; times: number }
  | { type: 'open'; page: number; line: number }
  | { type: 'select all' | 'copy' | 'cut' | 'paste' | 'undo all' | 'indent and back' };

/** On a busy computer, the focus could move to the new title while a Korean syllable is composed. */
const TITLES = ['Site', 'Quote'] as const;
const FIRST_WORD = 'floor';
const WORDS = ['오크', '바닥재', 'wall', '2,380mm', 'A-12', '창문 ', ' oak', '3개', '값'] as const;
/** What users type to begin a block of each kind. */
const BEGINNINGS: readonly [[string, string], ...[string, string][]] = [
  ['heading1', '# '],
  ['heading2', '/제목2'],
  ['bulletListItem', '- '],
  ['bulletListItem', '/글머리'],
  ['numberedListItem', '1) '],
  ['checkListItem', '[] '],
  ['checkListItem', '/체크'],
];
/** Longer lines would wrap, and Home and End would stop there. */
const LONGEST_LINE = 32;
/** How often a held key is repeated. It is enough to undo everything. */
const HELD_KEYS = 120;

function apply(state: State, action: Action): State | null {
  const next = afterAction(state, action);
  return next?.now.text.split(/[\n\v]/).some((line) => line.length > LONGEST_LINE) ? null : next;
}

function afterAction(state: State, action: Action): State | null {
  const { now, pages, shown, copied } = state;
  const then = (next: PageText | null): State | null => next && { ...state, now: next };
  const lines = linesOf(now);
  const current = currentLine(now);
  const line = 'line' in action ? lines[action.line] : undefined;
  const page = pages[shown];
  if (!page) return null;
  switch (action.type) {
    case 'write':
      return then(insert(now, action.text));
    case 'press':
      return then(PAGE_KEYS[action.key](now));
    case 'go to line':
      return line && !isSelected(now) && Math.abs(action.line - current) === 1 ? then(withCaret(now, line.end)) : null;
    case 'select to line': {
      const start = lines[Math.min(action.line, current)]?.start ?? 0;
      return line && !isSelected(now)
        ? then({ ...now, from: start, to: Math.max(line.end, lines[current]?.end ?? 0) })
        : null;
    }
    case 'select all':
      return then(allOf(now));
    case 'begin': {
      const block = blockAt(now, now.from);
      const isFree = isOnEmptyLine(now) && now.kinds[block] === 'paragraph';
      return isFree ? then(insert(withKind(now, block, action.kind), action.text)) : null;
    }
    case 'title':
      // Enter leads to the start of the text.
      return {
        ...state,
        now: withCaret(now, 0),
        pages: pages.with(shown, { ...page, title: page.title + action.text }),
      };
    case 'click':
      return line ? then(withCaret(now, line.end)) : null;
    case 'check': {
      const next = { checkListItem: 'checked', checked: 'checkListItem' }[now.kinds[action.block] ?? ''];
      return next ? then(insert(withKind(now, action.block, next), action.text)) : null;
    }
    case 'copy':
    case 'cut':
      return isSelected(now) ? { ...state, now: action.type === 'cut' ? insert(now, '') : now, copied: now } : null;
    case 'paste': {
      if (!copied) return null;
      const kinds = copied.kinds.slice(blockAt(copied, copied.from) + 1, blockAt(copied, copied.to) + 1);
      const isInParagraph = now.kinds[blockAt(now, now.from)] === 'paragraph';
      return kinds.length === 0 || isInParagraph
        ? then(insert(now, copied.text.slice(copied.from, copied.to), kinds))
        : null;
    }
    case 'copy elsewhere':
      return {
        ...state,
        copied: allOf(
          insert(
            { ...emptyPage, kinds: [] },
            action.text,
            action.text.split('\n').map(() => 'paragraph'),
          ),
        ),
      };
    case 'undo and redo':
      return then(withCaret(now, now.text.length));
    case 'undo all':
      // The word ends the steps that could be redone.
      return then(insert(withCaret(page, page.text.length), FIRST_WORD));
    case 'indent and back':
      return blockAt(now, now.from) > 0 && !isSelected(now) ? state : null;
    case 'open': {
      const opened = pages[action.page];
      const place = opened && linesOf(opened)[action.line];
      if (!place || action.page === shown) return null;
      return {
        ...state,
        now: withCaret(opened, place.end),
        shown: action.page,
        pages: pages.with(shown, { ...now, title: page.title }),
      };
    }
  }
}

const hasCheckBox = (kind: string) => kind === 'checkListItem' || kind === 'checked';
const allOf = (page: PageText): PageText => ({ ...page, from: 0, to: page.text.length });

function choose({ now, shown, pages }: State, random: () => number): Action {
  const below = (count: number) => Math.floor(random() * count);
  const text = pickFrom(WORDS, random);
  const [kind, keys] = pickFrom(BEGINNINGS, random);
  const line = below(linesOf(now).length);
  const boxes = [...now.kinds.keys()].filter((block) => hasCheckBox(now.kinds[block] ?? ''));
  const write: Action = { type: 'write', text };
  const press = (...pressed: (keyof typeof PAGE_KEYS)[]): Action[] => pressed.map((key) => ({ type: 'press', key }));
  // These are rarely possible, so choose them whenever they are.
  if (isOnEmptyLine(now) && random() < 0.5) return { type: 'begin', kind, keys, text };
  const box = boxes[below(boxes.length)];
  if (box !== undefined && !isSelected(now) && random() < 0.2) return { type: 'check', block: box, text };
  return pickFrom<Action>(
    [
      write,
      write,
      write,
      write,
      ...press('Enter', 'Enter', 'Enter', 'Shift+Enter', 'Backspace', 'Backspace', 'Delete', 'Escape'),
      ...press('ArrowLeft', 'ArrowRight', 'Home', 'End'),
      { type: 'go to line', line: currentLine(now) + (random() < 0.5 ? 1 : -1) },
      { type: 'select to line', line },
      { type: 'select to line', line: currentLine(now) },
      { type: 'click', line },
      { type: 'copy' },
      { type: 'cut' },
      { type: 'paste' },
      { type: 'copy elsewhere', text: pickFrom(['door\n문\n12', 'lamp'], random) },
      { type: 'undo and redo', times: 1 + below(6) },
      { type: pickFrom(['select all', 'undo all', 'indent and back', 'indent and back'] as const, random) },
      { type: 'title', text: text.trim() },
      { type: 'open', page: 1 - shown, line: below(linesOf(pages[1 - shown] ?? now).length) },
    ],
    random,
  );
}

export async function typeInPages(desk: TypingDesk, options: TypingOptions): Promise<string[]> {
  const { page, cloud } = desk;
  const random = seededRandom(`${options.seed}/pauses`);
  let typist = await createTypist(page, random);
  let ids: string[] = [];

  async function strokesFor(action: Action, { now, pages }: State): Promise<Stroke[]> {
    switch (action.type) {
      case 'write':
        return [{ text: action.text }];
      case 'press':
        return [action.key];
      case 'begin':
        return [{ text: action.keys }, ...(action.keys.startsWith('/') ? ['Enter'] : []), { text: action.text }];
      case 'go to line':
        return [action.line < currentLine(now) ? 'ArrowUp' : 'ArrowDown', 'End'];
      case 'select to line': {
        const distance = action.line - currentLine(now);
        const [start, step, end] =
          distance < 0 ? ['End', 'Shift+ArrowUp', 'Shift+Home'] : ['Home', 'Shift+ArrowDown', 'Shift+End'];
        return [start, ...times(step, Math.abs(distance)), end];
      }
      case 'select all':
        return ['Control+a', 'Control+a'];
      case 'click':
        return [{ at: await pointAtLine(page, now, action.line) }];
      case 'check': {
        const boxesAbove = now.kinds.slice(0, action.block).filter(hasCheckBox).length;
        return [{ at: await pointAtCheckBox(page, boxesAbove) }, { text: action.text }];
      }
      case 'title':
        return [{ at: await pointAt(page, TITLE) }, 'End', { text: action.text }, 'Enter'];
      case 'copy':
      case 'cut':
      case 'paste':
        return [{ copy: 'Control+c', cut: 'Control+x', paste: 'Control+v' }[action.type]];
      case 'indent and back':
        return ['Tab', 'Shift+Tab'];
      case 'undo and redo':
        return [...times('Control+z', action.times), ...times('Control+y', action.times), 'Control+End'];
      case 'undo all':
        // The first key ends the composition of a syllable.
        await typist.send(['Control']);
        for (const key of times('Control+z', HELD_KEYS)) await page.keyboard.press(key);
        return ['Control+End', { text: FIRST_WORD }];
      case 'copy elsewhere':
        await page.evaluate((text) => navigator.clipboard.writeText(text), action.text);
        return [];
      case 'open': {
        const opened = pages[action.page] ?? { ...now, title: '' };
        await typist.send([
          {
            at: await pointAt(
              page,
              `aside a:is([href*="${ids[action.page]}"], [data-address*="${ids[action.page]}"]) span`,
            ),
          },
        ]);
        await waitForText(page, opened.title);
        return [{ at: await pointAtLine(page, opened, action.line) }];
      }
    }
  }

  async function readStored(): Promise<unknown> {
    const rows = await cloud.sql<{ id: string; title: string; content: PageBlock[] }>(
      'select id, title, content from pages where id = any($1)',
      [ids],
    );
    return ids.map((id) => {
      const row = rows.find((stored) => stored.id === id);
      return row && [row.title, ...describeStored(row.content)];
    });
  }

  return runTyping<State, Action>(
    {
      async open() {
        ids = [];
        typist = await createTypist(page, random);
        for (const title of TITLES) {
          const address = await createDocument(desk, '새 페이지');
          ids.push(new URLSearchParams(address.split('?')[1]).get('page') ?? '');
          await page.locator(`${TITLE}:focus`).waitFor();
          await typist.send([{ text: title }, 'Enter', { text: FIRST_WORD }]);
          await waitForText(page, title);
        }
        const [first, second] = TITLES;
        const now = insert(emptyPage, FIRST_WORD);
        return {
          now,
          shown: 1,
          pages: [
            { ...now, title: first },
            { ...emptyPage, title: second },
          ],
          copied: null,
        };
      },
      choose(state, random) {
        for (;;) {
          const action = choose(state, random);
          if (apply(state, action)) return action;
        }
      },
      apply,
      async perform(action, state) {
        await typist.send(await strokesFor(action, state));
      },
      contentOf: ({ now, shown, pages }) =>
        pages
          .map((page, index) => (index === shown ? { ...now, title: page.title } : page))
          .map(({ title, text, kinds }) => [
            title,
            ...text.split('\n').map((words, block) => `${kinds[block]}: ${words}`),
          ]),
      async readScreen() {
        const shown = await readShownPage(page);
        const index = ids.findIndex((id) => page.url().includes(id));
        return listOf(await readStored()).map((stored, place) => (place === index ? shown : stored));
      },
      readStored,
    },
    options,
  );
}

const times = (key: string, count: number) => Array<string>(count).fill(key);
