/** An estimate on a page: fast typing in its lines, with the amounts and the total. */
import { ESTIMATE_KRW_MAX } from '../../../src/shared/pages/estimateAmounts.ts';
import type { PageBlock } from '../../../src/shared/pages/pageBlocks.ts';
import { normalizeEstimateData, PAGE_ESTIMATE_TYPE } from '../../../src/shared/pages/pageEstimateContract.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';
import { createDocument, openAddress, type TypingDesk } from './desk.ts';
import { type History, startHistory, undoAndRedo } from './history.ts';
import { runTyping, type TypingOptions } from './run.ts';
import { fieldWith, insertText, isTextKey, pressTextKey, type TextField } from './textField.ts';
import { createTypist } from './typist.ts';

const COLUMNS = ['d', 'q', 'u', 'p'] as const;
type Column = (typeof COLUMNS)[number];
type Items = readonly Readonly<Record<Column, string>>[];
interface Place {
  row: number;
  column: Column;
}

interface State {
  items: History<Items>;
  active: Place;
  field: TextField;
  /** All typing in a field is undone together. */
  hasTyped: boolean;
}

const KEYS = ['Tab', 'Enter', 'Enter', 'Home', 'End', 'ArrowLeft', 'Control+a', 'Backspace', 'Delete'] as const;
const WORDS = ['의자', '조명 교체', 'oak', 'm2', '식'] as const;
const NUMBERS = ['1', '4', '12', '250', '38000'] as const;

type Action =
  | { kind: 'write'; text: string }
  | { kind: 'press'; key: (typeof KEYS)[number] }
  | { kind: 'click'; at: Place }
  | { kind: 'undo'; undo: number; redo: number; at: Place }
  | { kind: 'paste'; lines: readonly string[] }
  | { kind: 'return' };

const EMPTY_ITEM = { d: '', q: '', u: '', p: '' };
const FIRST: Place = { row: 0, column: 'd' };
const MAX_ROWS = 6;
const isNumber = (column: Column) => column === 'q' || column === 'p';
const caretAtEnd = (text: string): TextField => ({ text, anchor: text.length, caret: text.length });
const grouped = (amount: number) => amount.toLocaleString('en-US');

function choose(state: State, random: () => number): Action {
  const { now } = state.items;
  const below = (count: number) => Math.floor(random() * count);
  const text = isNumber(state.active.column) ? pickFrom(NUMBERS, random) : pickFrom(WORDS, random);
  const at = { row: below(now.length), column: pickFrom(COLUMNS, random) };
  const undo = 1 + below(3);
  const press: Action = { kind: 'press', key: pickFrom(KEYS, random) };
  const action = pickFrom<Action>(
    [
      { kind: 'write', text },
      { kind: 'write', text },
      { kind: 'write', text },
      press,
      press,
      { kind: 'press', key: 'Enter' },
      { kind: 'click', at },
      { kind: 'undo', undo, redo: below(undo + 1), at },
      { kind: 'paste', lines: ['책상\t2\tea\t120,000', '배송비\t\t\t50000'].slice(below(2)) },
      { kind: 'return' },
    ],
    random,
  );
  return apply(state, action) ? action : choose(state, random);
}

function apply(state: State, action: Action): State | null {
  const { items, active, field } = state;
  switch (action.kind) {
    case 'write':
      return type(state, insertText(field, action.text));
    case 'press':
      return press(state, action.key);
    case 'click':
      return moveTo(state, action.at);
    case 'undo': {
      const undone = undoAndRedo(items, action);
      return undone?.now[action.at.row] ? moveTo({ ...state, items: undone }, action.at) : null;
    }
    case 'paste': {
      if (active.column !== 'd') return null;
      const pasted = action.lines.map((line) => {
        const [d = '', q = '', u = '', p = ''] = line.split('\t');
        return { d, q, u, p: p.replace(',', '') };
      });
      const next = items.now.toSpliced(active.row, 0, ...pasted);
      return moveTo({ ...state, items: addStep(items, next) }, { row: active.row + pasted.length, column: 'd' });
    }
    case 'return':
      return moveTo({ ...state, items: startHistory(items.now) }, FIRST);
  }
}

function addStep({ now, past }: History<Items>, next: Items): History<Items> {
  return { now: next, past: [...past, now], future: [] };
}

/** The caret is at the end of the text. */
function moveTo(state: State, at: Place): State {
  return { ...state, active: at, field: caretAtEnd(state.items.now[at.row]?.[at.column] ?? ''), hasTyped: false };
}

function type(state: State, field: TextField): State | null {
  const { items, active, hasTyped } = state;
  // The program refuses longer quantities. Longer units have several lines, where End moves to the end of one of them.
  if (field.text.length > { d: 10, q: 6, u: 3, p: 10 }[active.column]) return null;
  if (field.text === state.field.text) return { ...state, field };
  const next = items.now.map((item, row) => (row === active.row ? { ...item, [active.column]: field.text } : item));
  return { ...state, field, hasTyped: true, items: hasTyped ? { ...items, now: next } : addStep(items, next) };
}

function press(state: State, key: (typeof KEYS)[number]): State | null {
  const { items, active, field } = state;
  const { row, column } = active;
  if (isTextKey(key)) {
    // A price has commas, which the caret passes like digits.
    const isPossible =
      column !== 'p' ||
      key === 'Control+a' ||
      key === 'End' ||
      (key === 'Backspace' && field.caret === field.text.length);
    return isPossible ? type(state, pressTextKey(field, key)) : null;
  }
  // The browser only selects the text of short fields.
  if (key === 'Tab' && column === 'q') return null;
  const index = row * COLUMNS.length + COLUMNS.indexOf(column) + 1;
  const next: Place = { row: Math.floor(index / COLUMNS.length), column: COLUMNS[index % COLUMNS.length] ?? 'd' };
  if (next.row >= MAX_ROWS) return null;
  const item = items.now[next.row];
  if (item) return { ...moveTo(state, next), field: fieldWith(item[next.column]) };
  // Below the last price, a new line begins, unless there is an empty one.
  const isEmpty = Object.values(items.now[row] ?? {}).every((text) => !text.trim());
  return isEmpty ? null : moveTo({ ...state, items: addStep(items, [...items.now, EMPTY_ITEM]) }, next);
}

/** The texts of the fields, with the amounts and the total. */
function describe(items: Items): { lines: string[][]; total: string } {
  const amounts = items.map(({ q, p }) => {
    const amount = Number(q || 1) * Number(p);
    return p && (q === '' || Number(q) > 0) && amount <= ESTIMATE_KRW_MAX ? amount : null;
  });
  const lines = items.map(({ d, q, u, p }, row) => [
    d,
    q,
    u,
    p && grouped(Number(p)),
    amounts[row] === null ? '' : grouped(amounts[row] ?? 0),
  ]);
  const known = amounts.filter((amount) => amount !== null);
  const sum = known.reduce((before, amount) => before + amount, 0);
  const total = sum + Math.floor((sum + 5) / 10);
  return { lines, total: known.length > 0 && total <= ESTIMATE_KRW_MAX ? `₩${grouped(total)}` : '–' };
}

export async function typeInEstimates(desk: TypingDesk, options: TypingOptions): Promise<string[]> {
  const { page, cloud } = desk;
  const typist = await createTypist(page, seededRandom(`${options.seed}/pauses`));
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  let address = '';

  async function click({ row, column }: Place): Promise<void> {
    const box = await page.locator(`[data-field="items.${row}.${column}"]`).boundingBox();
    if (box) await typist.send([{ at: { x: box.x + 8, y: box.y + 10 } }, 'End']);
  }

  return runTyping<State, Action>(
    {
      choose,
      apply,
      contentOf: ({ items }) => describe(items.now),
      async open() {
        address = await createDocument(desk, '새 페이지');
        await page.locator('.bn-editor').click();
        await typist.send([{ text: '/견적' }]);
        await page.locator('.bn-suggestion-menu-item').first().waitFor();
        await typist.send(['Enter']);
        await page.locator('[data-field="recipient.name"]:focus').waitFor();
        await click(FIRST);
        return { items: startHistory([EMPTY_ITEM]), active: FIRST, field: caretAtEnd(''), hasTyped: false };
      },
      async perform(action) {
        switch (action.kind) {
          case 'write':
            return typist.send([{ text: action.text }]);
          case 'press':
            return typist.send([action.key]);
          case 'click':
            return click(action.at);
          case 'undo':
            await typist.send(Array<string>(action.undo).fill('Control+z'));
            await typist.send(Array<string>(action.redo).fill('Control+y'));
            return click(action.at);
          case 'paste':
            await page.evaluate((text) => navigator.clipboard.writeText(text), action.lines.join('\n'));
            return typist.send(['Control+v']);
          case 'return':
            await openAddress(page, `#/project?id=${desk.projectId}`);
            await openAddress(page, address);
            return click(FIRST);
        }
      },
      readScreen: () =>
        page.evaluate(() => ({
          lines: [...document.querySelectorAll('[data-design] tbody tr:not([aria-hidden])')].map((row) => [
            ...[...row.querySelectorAll<HTMLInputElement>('[data-field]')].map(({ value }) => value),
            row.querySelector('[data-column="a"] button')?.textContent ?? '',
          ]),
          total: document.querySelector('[data-design] strong')?.textContent,
        })),
      async readStored() {
        const pages = await cloud.sql<{ id: string; content: readonly PageBlock[] }>('select id, content from pages');
        const blocks = pages.find(({ id }) => address.includes(id))?.content ?? [];
        const block = blocks.find(({ type }) => type === PAGE_ESTIMATE_TYPE);
        return describe(normalizeEstimateData(block?.props?.data).items);
      },
    },
    options,
  );
}
