/** Two sheets, with cells that are typed, edited, copied, filled and calculated. */
import { COLUMN_WIDTH } from '../../../src/shared/office/newWorkbook.ts';
import type { WorkbookSnapshot } from '../../../src/shared/office/workbookSnapshot.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';
import {
  ALL_CELLS,
  type Cells,
  type Corners,
  distance,
  isVisible,
  move,
  namedCells,
  nameOf,
  type Place,
  placesIn,
  valuesOf,
} from './cells.ts';
import { createDocument, openAddress, type TypingDesk } from './desk.ts';
import { change, type History, startHistory, undoAndRedo } from './history.ts';
import { runTyping, type TypingOptions } from './run.ts';
import { insertText, isTextKey, pressTextKey, type TextField } from './textField.ts';
import { createTypist, type Point, type Stroke } from './typist.ts';

/**
 * `sheets` holds one history for each sheet, and `open` is the index of the one on the screen.
 * `active`, `isRange`, `rowStart` and `draft` belong to that sheet alone and are reset when the
 * other is opened.
 */
interface State {
  sheets: readonly History<Cells>[];
  open: number;
  active: Place;
  isRange: boolean;
  /** The column in which a row began that is entered with the Tab key. */
  rowStart: number | null;
  /** The text of the open cell. After F2, arrow keys move the caret instead of leaving the cell. */
  draft: (TextField & { isEdit: boolean }) | null;
}

/**
 * Steps as rows and columns, added to the active place by `move`.
 */
const MOVES = {
  Enter: [1, 0],
  Tab: [0, 1],
  'Shift+Enter': [-1, 0],
  'Shift+Tab': [0, -1],
  ArrowDown: [1, 0],
  ArrowUp: [-1, 0],
  ArrowRight: [0, 1],
  ArrowLeft: [0, -1],
} as const;
type Move = keyof typeof MOVES;
type Arrow = Extract<Move, `Arrow${string}`>;
const ARROWS = ['ArrowDown', 'ArrowUp', 'ArrowRight', 'ArrowLeft'] as const satisfies Arrow[];
const isMove = (key: string): key is Move => Object.hasOwn(MOVES, key);
const KEYS = ['Escape', 'F2', 'Home', 'End', 'Backspace', 'Delete', 'Shift+ArrowLeft', 'Control+a'] as const;
const RANGE_KEYS = ['Delete', 'Control+d', 'Control+r', 'Control+c', 'Control+x'] as const;
const WORDS = ['의자', '조명', 'oak', 'Desk', '4', '12', '30', '250'] as const;
/** A longer text would cover the next cell while it is typed. */
const MAX_DRAFT = 5;
const COPY_TIMEOUT_MS = 60_000;
/**
 * Without `isEdit`, arrow keys enter the text and go to the next cell, as after typing straight
 * into a cell.
 */
const EMPTY_DRAFT = { text: '', anchor: 0, caret: 0, isEdit: false };

type Action =
  | { kind: 'write'; text: string }
  | { kind: 'press'; key: Move | (typeof KEYS)[number] }
  | { kind: 'click'; at: Place }
  | {
      /**
       * For + and *, the corners are the two operands; for the colon, they are the ends of the
       * range in SUM. `way` is how the references get into the formula, and `key` finishes it.
       */
      kind: 'calculate';
      by: '+' | '*' | ':';
      corners: Corners;
      way: 'arrows' | 'clicks' | 'letters';
      key: 'Enter' | 'Tab' | Arrow;
    }
  /** Copied and cut cells are pasted at the place. */
  | { kind: 'range'; key: (typeof RANGE_KEYS)[number]; corners: Corners; at: Place }
  | { kind: 'undo'; undo: number; redo: number; at: Place }
  /** Opens the other sheet, also while a cell is open. */
  | { kind: 'switch' };

function choose(state: State, random: () => number): Action {
  const below = (count: number) => Math.floor(random() * count);
  const at: Place = [below(8), below(5)];
  // The second corner is 0 to 2 rows and columns after the first, so the first is always top left,
  // and both may be the same cell. `changeRange` relies on this order.
  const corners: Corners = [at, move(at, [below(3), below(3)])];
  const undo = 1 + below(4);
  const write: Action = { kind: 'write', text: pickFrom(WORDS, random) };
  const key = pickFrom<'Enter' | 'Tab'>(['Enter', 'Tab'], random);
  const by = pickFrom<'+' | '*' | ':'>(['+', '*', ':'], random);
  const way = pickFrom<'arrows' | 'clicks' | 'letters'>(['arrows', 'clicks', 'letters'], random);
  // After a chosen cell, an arrow key would choose another one.
  const isTyped = way === 'letters' || by === ':';
  const actions: [Action, ...Action[]] = [
    { kind: 'switch' },
    { kind: 'undo', undo, redo: below(undo + 1), at },
    { kind: 'range', key: pickFrom(RANGE_KEYS, random), corners, at: [below(8), below(5)] },
    { kind: 'calculate', by, corners, way, key: isTyped ? pickFrom([key, ...ARROWS], random) : key },
    { kind: 'click', at },
    { kind: 'press', key: pickFrom(['F2', ...KEYS, ...(Object.keys(MOVES) as Move[])], random) },
    { kind: 'press', key },
    write,
    write,
  ];
  const action = pickFrom(actions, random);
  // An action that isn't possible is dropped and everything is drawn anew, until `apply` accepts
  // one.
  return apply(state, action) ? action : choose(state, random);
}

/**
 * Adds to `resultOf` the limits that hold for all actions: the active cell must be visible, the
 * draft short enough, and both sheets must have values once the open cell is left. With "Desk" in
 * the cell, "12" is refused, as it would make 6 characters.
 */
function apply(state: State, action: Action): State | null {
  const next = resultOf(state, action);
  const isPossible = next && isVisible(next.active) && (next.draft?.text.length ?? 0) <= MAX_DRAFT;
  return isPossible && contentOf(next).every((cells) => cells !== null) ? next : null;
}

/** What both sheets show after the open cell is left. */
const contentOf = (state: State) => closeCell(state).sheets.map((sheet) => valuesOf(sheet.now));

function resultOf(state: State, action: Action): State | null {
  const { active, draft, isRange, sheets, open } = state;
  switch (action.kind) {
    case 'write': {
      // Without an open cell, typing starts from an empty text and so replaces the old content.
      // With one, the text goes in at the caret.
      const { isEdit, ...field } = draft ?? EMPTY_DRAFT;
      return { ...state, draft: { ...insertText(field, action.text), isEdit } };
    }
    case 'press':
      return press(state, action.key);
    case 'click':
      // Places are arrays, which `===` would compare by identity, so their names are compared
      // instead.
      return draft && nameOf(action.at) === nameOf(active) ? null : select(state, action.at);
    case 'calculate': {
      if (draft || isRange) return null;
      // The description of SUM covers the cells below.
      if (action.by === ':' && action.way === 'clicks' && action.corners[0][0] > active[0]) return null;
      const [first, second] = action.corners;
      // The operands are kept as distances from the cell of the formula, so a copied formula
      // refers to cells shifted along with it. In [1, 1], a reference to [0, 0] is stored as [-1,
      // -1]; copied to [2, 2], it means [1, 1].
      const formula = { by: action.by, places: [distance(active, first), distance(active, second)] as const };
      return press(write(state, { [nameOf(active)]: formula }), action.key);
    }
    case 'range':
      // A click into the open cell places the caret.
      return draft && nameOf(action.corners[0]) === nameOf(active) ? null : changeRange(closeCell(state), action);
    case 'undo': {
      // The steps belong to the open sheet only, and an open cell rules them out. The click that
      // follows makes the active cell known again, wherever undo has put the selection.
      const sheet = draft ? null : undoAndRedo(sheets[open] as History<Cells>, action);
      return sheet && select({ ...state, sheets: sheets.with(open, sheet) }, action.at);
    }
    case 'switch': {
      const left = closeCell(state);
      const next = 1 - open;
      // Opening a sheet keeps its cells but starts a new history, so undo can't reach back to
      // changes made before the switch. The open cell is closed first, while `open` still points
      // to the sheet it belongs to.
      const shown = { ...left, open: next, sheets: left.sheets.with(next, startHistory(left.sheets[next]?.now ?? {})) };
      return select(shown, [0, 0]);
    }
  }
}

function press(state: State, key: Move | (typeof KEYS)[number]): State | null {
  const { active, draft, isRange, rowStart, sheets, open } = state;
  // After F2, all text keys work inside the draft. In a cell that is just being typed, only
  // Backspace does, and arrow keys go on to the moves below.
  if (draft && isTextKey(key) && (draft.isEdit || key === 'Backspace'))
    return { ...state, draft: { ...pressTextKey(draft, key), isEdit: draft.isEdit } };
  if (isMove(key)) {
    // In a range, Enter and Tab lead from cell to cell.
    if (key.startsWith('Arrow') ? draft?.isEdit : isRange) return null;
    // Going backwards in a row that is being entered with Tab is left out of the model.
    if (key.startsWith('Shift') && rowStart !== null) return null;
    const [row, column] = move(active, MOVES[key]);
    // After Tab from [0, 1] to [0, 2] and [0, 3], Enter leads to [1, 1], below the cell where the
    // row began. At the top and left edges the place stays at 0; the other edges are checked in
    // `apply`.
    const next: Place = [Math.max(0, row), key === 'Enter' && rowStart !== null ? rowStart : Math.max(0, column)];
    // `rowStart` must come after the spread, because `select` sets it to null. The first Tab
    // stores the column it started from, further ones keep it, and any other move ends the row.
    return { ...select(state, next), rowStart: key === 'Tab' ? (rowStart ?? active[1]) : null };
  }
  // Escape drops the draft without writing, so the cell keeps its old content.
  if (draft) return key === 'Escape' ? { ...state, draft: null } : null;
  const cell = sheets[open]?.now[nameOf(active)] ?? '';
  if (key === 'Delete' && !isRange) return cell === '' ? null : write(state, { [nameOf(active)]: undefined });
  // The cell opens empty, and its old content goes only when the draft is entered. Escape still
  // brings it back.
  if (key === 'Backspace' && !isRange) return { ...state, draft: EMPTY_DRAFT };
  // A formula is an object here and has no text that could be edited, so F2 is possible only on
  // texts, numbers and empty cells.
  if (key !== 'F2' || typeof cell === 'object' || isRange) return null;
  const text = String(cell);
  return { ...state, draft: { text, anchor: text.length, caret: text.length, isEdit: true } };
}

/**
 * Expects a state without an open cell, since it reads and writes the stored cells only. Copying
 * and pasting count as one action.
 */
function changeRange(state: State, { key, corners, at }: Extract<Action, { kind: 'range' }>): State | null {
  const [[top, left], [bottom, right]] = corners;
  const cells = state.sheets[state.open]?.now ?? {};
  const isCut = key === 'Control+x';
  // For a single row or column, the keys copy the cells beside it.
  const sourceRow = top === bottom ? top - 1 : top;
  const sourceColumn = left === right ? left - 1 : left;
  if ((key === 'Control+d' && sourceRow < 0) || (key === 'Control+r' && sourceColumn < 0)) return null;
  // Formulas follow the cells that were cut.
  if (isCut && Object.values(cells).some((cell) => typeof cell === 'object')) return null;
  // The top left cell of the result: the place of pasting for copied and cut cells, otherwise the
  // range itself.
  const start = isCut || key === 'Control+c' ? at : corners[0];
  const places = placesIn(corners);
  const emptied = isCut || key === 'Delete' ? places.map((place) => [nameOf(place), undefined]) : [];
  const filled = places.map(([row, column]) => {
    const source: Place = [key === 'Control+d' ? sourceRow : row, key === 'Control+r' ? sourceColumn : column];
    // Each cell keeps its offset from the top left corner: with a range from [2, 1] and a start of
    // [5, 0], the cell [3, 2] goes to [6, 1]. An empty source empties its target. Sources are read
    // from the cells before the change, so an overlap does no harm.
    return [nameOf([start[0] + row - top, start[1] + column - left]), cells[nameOf(source)]];
  });
  // The filled cells must come last. If two cells are cut and pasted one row lower, the second is
  // both emptied and filled, and has to end up filled.
  const changed = Object.fromEntries([...emptied, ...(key === 'Delete' ? [] : filled)]);
  // One call for the whole range makes it a single step for undo.
  const next = write(state, changed);
  // Programs differ in whether a command without an effect can be undone.
  if (next.sheets[next.open] === state.sheets[state.open]) return null;
  return { ...select(next, start), isRange: places.length > 1 };
}

/**
 * A value of undefined removes the cell altogether, so that an emptied cell equals one that was
 * never filled.
 */
function write(state: State, changed: Cells): State {
  const sheet = state.sheets[state.open] as History<Cells>;
  const cells = Object.entries({ ...sheet.now, ...changed }).filter(([, cell]) => cell !== undefined);
  return { ...state, sheets: state.sheets.with(state.open, change(sheet, Object.fromEntries(cells))) };
}

/** Enters the text of the open cell. */
function closeCell(state: State): State {
  if (!state.draft) return state;
  const { text } = state.draft;
  // Digits without a leading zero become a number, so "0" is entered as 0 and "12" as 12. Anything
  // else stays text, and an empty draft clears the cell.
  const cell = /^(0|[1-9]\d*)$/.test(text) ? Number(text) : text || undefined;
  return write({ ...state, draft: null }, { [nameOf(state.active)]: cell });
}

/**
 * The draft is closed with the old active place, and only then does the new one take over. The
 * other way round, the text would land in the cell that was clicked.
 */
function select(state: State, active: Place): State {
  return { ...closeCell(state), active, isRange: false, rowStart: null };
}

/** The arrow keys from one cell to another. */
function arrows([rows, columns]: Place, prefix = ''): string[] {
  // Vertical steps come first: [-2, 1] gives ArrowUp twice and ArrowRight once. A distance of 0
  // gives no keys.
  const vertical = Array<string>(Math.abs(rows)).fill(`${prefix}Arrow${rows > 0 ? 'Down' : 'Up'}`);
  return [...vertical, ...Array<string>(Math.abs(columns)).fill(`${prefix}Arrow${columns > 0 ? 'Right' : 'Left'}`)];
}

function strokesOf(
  action: Exclude<Action, { kind: 'switch' }>,
  { active }: State,
  pointOf: (place: Place) => Point,
): Stroke[] {
  switch (action.kind) {
    case 'write':
      return [{ text: action.text }];
    case 'press':
      return [action.key];
    case 'click':
      return [{ at: pointOf(action.at) }];
    case 'calculate': {
      const { by, way, key } = action;
      const [first, second] = action.corners;
      const isSum = by === ':';
      // In a sum, the arrow keys go on from the first corner with Shift held. After + or *,
      // pointing starts again at the cell of the formula, so the second distance is measured from
      // there.
      const to = isSum ? distance(first, second) : distance(active, second);
      const places: Record<typeof way, Stroke[]> = {
        letters: [{ text: nameOf(first) + by + nameOf(second) }],
        clicks: isSum
          ? [{ at: pointOf(first), to: pointOf(second) }]
          : [{ at: pointOf(first) }, { text: by }, { at: pointOf(second) }],
        arrows: [
          ...arrows(distance(active, first)),
          ...(isSum ? [] : [{ text: by }]),
          ...arrows(to, isSum ? 'Shift+' : ''),
        ],
      };
      return [{ text: isSum ? '=SUM(' : '=' }, ...places[way], ...(isSum ? [{ text: ')' }] : []), key];
    }
    case 'range': {
      const selected = [
        { at: pointOf(action.corners[0]) },
        ...arrows(distance(...action.corners), 'Shift+'),
        action.key,
      ];
      const isPasted = action.key === 'Control+c' || action.key === 'Control+x';
      return isPasted ? [...selected, { at: pointOf(action.at) }, 'Control+v'] : selected;
    }
    case 'undo': {
      // All undo steps are sent before the redo steps, as the model's single call with both
      // numbers expects.
      const keys = [...Array<string>(action.undo).fill('Control+z'), ...Array<string>(action.redo).fill('Control+y')];
      return [...keys, { at: pointOf(action.at) }];
    }
  }
}

export async function typeInSheets(desk: TypingDesk, options: TypingOptions): Promise<string[]> {
  const { page, cloud } = desk;
  const typist = await createTypist(page, seededRandom(options.seed));
  // `readScreen` empties and reads the clipboard from within the page, which needs these
  // permissions.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  let addresses: string[] = [];
  let grid = { x: 0, y: 0 };
  // Works with the latest `grid`, which `waitForSheet` measures anew for each opened sheet. The
  // sizes are fixed: row 3 lies 72 below row 0, so a sheet with other row heights or column widths
  // would get its clicks in the wrong cells.
  const pointOf = ([row, column]: Place) => ({
    x: grid.x + 46 + COLUMN_WIDTH * (column + 0.5),
    y: grid.y + 32 + 24 * row,
  });
  async function open(index: number): Promise<void> {
    // The old editor is held before the address changes and must be hidden before the wait for the
    // new one. Otherwise the old one, still focused, could pass for the new sheet.
    const left = await page.locator('[data-sheet-editor]').elementHandle();
    await openAddress(page, addresses[index] ?? '');
    await left?.waitForElementState('hidden');
    await waitForSheet();
  }
  async function waitForSheet(): Promise<void> {
    await page.locator('[id^="__editor_"]:focus').waitFor({ state: 'attached' });
    // The first canvas is the formula bar.
    grid = (await page.locator('[data-sheet-editor] canvas').last().boundingBox()) ?? grid;
  }

  return runTyping<State, Action>(
    {
      choose,
      apply,
      contentOf,
      async open() {
        // The documents are created one after the other, and the second is the one on the screen
        // afterwards, hence `open: 1` in the model.
        addresses = [await createDocument(desk, '새 시트'), await createDocument(desk, '새 시트')];
        await waitForSheet();
        return {
          sheets: [startHistory({}), startHistory({})],
          open: 1,
          active: [0, 0],
          isRange: false,
          rowStart: null,
          draft: null,
        };
      },
      async perform(action, state) {
        if (action.kind === 'switch') await open(1 - state.open);
        else await typist.send(strokesOf(action, state, pointOf));
      },
      async readScreen() {
        const shown: Record<string, string>[] = [];
        const last = addresses.findIndex((address) => page.url().endsWith(address));
        // The last open cell is left when its sheet is.
        for (const index of [1 - last, last]) {
          await open(index);
          // This `last` is a place and hides the outer one, which is the index of a sheet.
          const [first, last] = ALL_CELLS;
          // Emptied first, so that any text found below comes from this copy and not from the
          // sheet read before.
          await page.evaluate(() => navigator.clipboard.writeText(''));
          await typist.send([{ at: pointOf(first) }, { at: pointOf(last), keys: ['Shift'] }, 'Control+c']);
          // On a busy computer, the copied cells arrive late. Empty cells are copied as line breaks.
          let copied = '';
          const end = Date.now() + COPY_TIMEOUT_MS;
          while (!copied && Date.now() < end) copied = await page.evaluate(() => navigator.clipboard.readText());
          // Stored by index, because the sheets are visited in an order that depends on which one
          // was open, while the model lists them in a fixed one.
          shown[index] = namedCells(copied.split('\n').map((row) => row.split('\t')));
        }
        return shown;
      },
      async readStored() {
        const rows = await cloud.sql<{ id: string; snapshot: WorkbookSnapshot }>('select id, snapshot from api.sheets');
        return addresses.map((address) => {
          const stored = rows.find(({ id }) => address.includes(id))?.snapshot.sheets.sheet1;
          // A sheet that isn't stored counts as empty and so differs from the model as soon as
          // that has a filled cell.
          return namedCells(stored?.cellData ?? {});
        });
      },
    },
    options,
  );
}
