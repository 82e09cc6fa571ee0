/**
 * The model of a table on a board or in a page, and the keys that are pressed in it. On boards, a cell is selected before it
 * is opened, as in a spreadsheet, and the first letter replaces its text. In a page (`isInText`), the cells are part of a
 * longer text: the arrow keys lead from one to the next, and Escape does nothing.
 */
import { pickFrom } from '../seededRandom.ts';
import { change, type History, startHistory, undoAndRedo } from './history.ts';
import {
  fieldWith,
  insertText,
  isTextKey,
  pressTextKey,
  selectedText,
  TEXT_KEYS,
  type TextField,
} from './textField.ts';

export type Cells = readonly (readonly string[])[];

interface OpenCell {
  row: number;
  column: number;
  field: TextField;
  isSelected: boolean;
  /** Pasted cells are selected together. Only the first one is in the model. */
  isBlock: boolean;
  /** The arrow keys leave a selected cell after its text was typed over. */
  isTypedOver: boolean;
  wasEmpty: boolean;
  /** Enter was pressed in the last row. The next text needs a new row. */
  isEntered: boolean;
  hasTyped: boolean;
}

export interface TableState {
  table: History<Cells>;
  open: OpenCell | null;
  copied: string;
  /** The cells that were open before rows or columns were added. Undo selects them again if it removes the selected cell. */
  addedFrom: ReadonlyMap<Cells, OpenCell>;
}

export type TableAction =
  | { type: string }
  | { press: string }
  | { click: readonly [row: number, column: number] | 'beside' }
  | { paste: Cells; as: 'text/html' | 'text/plain' }
  | { undo: number; redo: number }
  /** The document is left while the last letters are still on their way. */
  | { leaveAfter: string };

const WORDS = ['oak', 'tile 12', '마루', '벽지', '1,200', '3'] as const;
const PASTED = [
  [['Cork', '9']],
  [['타일'], ['8']],
  [
    ['lamp', '2'],
    ['거실', '40'],
  ],
] as const;
const KEYS = ['Escape', 'Alt+Enter', 'Shift+Enter', 'Shift+Tab', 'F2', 'Control+c', 'Control+v'] as const;
const ARROWS: Readonly<Record<string, readonly [down: number, right: number]>> = {
  ArrowLeft: [0, -1],
  ArrowRight: [0, 1],
  ArrowUp: [-1, 0],
  ArrowDown: [1, 0],
};
/** Larger tables would leave the window, and longer lines would be wrapped. */
const MOST = { rows: 6, columns: 5, letters: 8, lines: 2 };

export const startTable = (cells: Cells): TableState => ({
  table: startHistory(cells),
  open: null,
  copied: '',
  addedFrom: new Map(),
});

export const cellsOf = (state: TableState): Cells => closeCell(state).table.now;

export function chooseAction(state: TableState, random: () => number, isInText: boolean): TableAction {
  const below = (count = 1) => Math.floor(random() * count);
  const undo = 1 + below(3);
  const makers: readonly [() => TableAction, ...(() => TableAction)[]] = [
    () => ({ type: pickFrom(WORDS, random) }),
    () => ({ type: pickFrom(WORDS, random) }),
    () => ({ type: pickFrom(WORDS, random) }),
    () => ({ press: pickFrom(['Tab', 'Enter'], random) }),
    () => ({ press: pickFrom(['Tab', 'Enter'], random) }),
    () => ({ press: pickFrom(KEYS, random) }),
    () => ({ press: pickFrom([...TEXT_KEYS, 'ArrowUp', 'ArrowDown'], random) }),
    () => ({ click: [below(state.table.now.length), below(state.table.now[0]?.length)] }) as const,
    () => ({ undo, redo: below(undo + 1) }),
    () => ({ paste: pickFrom<Cells>(PASTED, random), as: pickFrom(['text/html', 'text/plain'], random) }),
    () => (below(2) ? { leaveAfter: pickFrom(WORDS, random) } : ({ click: 'beside' } as const)),
  ] as const;
  for (;;) {
    const action = pickFrom<() => TableAction>(makers, random)();
    if (applyAction(state, action, isInText)) return action;
  }
}

export function applyAction(state: TableState, action: TableAction, isInText: boolean): TableState | null {
  const next = afterAction(state, action, isInText);
  const cells = next ? cellsOf(next) : [];
  const isShort = (text: string) =>
    text.split('\n').length <= MOST.lines && text.split('\n').every(({ length }) => length <= MOST.letters);
  const fits = cells.length <= MOST.rows && cells.every(({ length }) => length <= MOST.columns);
  return fits && cells.flat().every(isShort) ? next : null;
}

function afterAction(state: TableState, action: TableAction, isInText: boolean): TableState | null {
  const { open } = state;
  if ('click' in action && action.click !== 'beside') return click(state, action.click, isInText);
  if (!open) return null;
  if ('click' in action) return closeCell(state);
  if ('type' in action) return write(state, open, action.type, isInText);
  if ('press' in action) return press(state, open, action.press, isInText);
  if ('leaveAfter' in action) return startTable(cellsOf(write(state, open, action.leaveAfter, isInText)));
  if ('paste' in action) return pasteCells(state, open, action, isInText);
  // How many letters are undone at once depends on their speed, so only the return to the last one can be predicted.
  if (open.hasTyped) return action.undo === action.redo ? startTable(cellsOf(state)) : null;
  const table = open.isSelected ? undoAndRedo(state.table, action) : null;
  if (!table) return null;
  const { row, column } = cellAfterUndo(state, open, action.undo);
  const redone = action.redo > 0 ? [...table.past, table.now].slice(-action.redo) : [];
  const added = redone.filter((cells) => state.addedFrom.has(cells));
  const addedFrom = new Map([...state.addedFrom, ...added.map((cells) => [cells, { ...open, row, column }] as const)]);
  const isEntered = open.isEntered && row === open.row && column === open.column;
  const changes = { isBlock: open.isBlock, isEntered };
  return openCell({ ...state, table, addedFrom }, { row, column }, isInText, changes);
}

/** Undo only selects another cell if it removes the selected one. */
function cellAfterUndo({ table, addedFrom }: TableState, open: OpenCell, undo: number): OpenCell {
  const steps = [...table.past, table.now];
  let cell = open;
  for (const [index, added] of steps.entries().toArray().slice(-undo).reverse()) {
    const left = steps[index - 1] ?? [];
    if (cell.row >= left.length || cell.column >= (left[0]?.length ?? 0)) cell = addedFrom.get(added) ?? cell;
  }
  return cell;
}

/** A place outside of the table stands for the last row or column. */
function openCell(
  state: TableState,
  { row, column }: { row: number; column: number },
  isInText: boolean,
  changes: Partial<OpenCell> = {},
): TableState {
  const { now } = state.table;
  const place = { row: Math.min(row, now.length - 1), column: Math.min(column, (now[0]?.length ?? 1) - 1) };
  const field = fieldWith(now[place.row]?.[place.column] ?? '');
  const wasEmpty = field.text === '';
  const untouched = { isBlock: false, isTypedOver: false, wasEmpty, isEntered: false, hasTyped: false };
  return { ...state, open: { ...place, ...untouched, field, isSelected: !isInText, ...changes } };
}

const fieldAtEnd = (text: string): TextField => ({ text, anchor: text.length, caret: text.length });

function closeCell(state: TableState): TableState {
  const { open, table } = state;
  if (!open) return state;
  const now = table.now.with(open.row, (table.now[open.row] ?? []).with(open.column, open.field.text));
  const next = change(table, now);
  // Whether there is a step for letters that were deleted again can't be predicted.
  return { ...state, open: null, table: open.hasTyped && next === table ? startHistory(table.now) : next };
}

function click(state: TableState, [row, column]: readonly [number, number], isInText: boolean): TableState | null {
  const { open, table } = state;
  const text = table.now[row]?.[column];
  if (text === undefined || (open?.row === row && open.column === column)) return null;
  // If the table isn't selected, a double click opens the cell.
  const changes = isInText ? { field: fieldAtEnd(text) } : open ? {} : { isSelected: false };
  return openCell(closeCell(state), { row, column }, isInText, changes);
}

const awaitsRow = ({ table }: TableState, { isEntered, row, field }: OpenCell): boolean =>
  isEntered && row === table.now.length - 1 && field.text !== '';

function write(state: TableState, open: OpenCell, text: string, isInText: boolean): TableState {
  if (awaitsRow(state, open)) {
    const added = addRow(state, open, open.column, isInText);
    return added.open ? write(added, added.open, text, isInText) : added;
  }
  const field = insertText(open.field, text);
  const isTypedOver = open.isTypedOver || open.isSelected;
  const changes = { field, isTypedOver, isEntered: false, isSelected: false, isBlock: false, hasTyped: true };
  return { ...state, open: { ...open, ...changes } };
}

function pasteCells(
  state: TableState,
  open: OpenCell,
  { paste, as }: { paste: Cells; as: string },
  isInText: boolean,
): TableState | null {
  const { column } = open;
  const row = awaitsRow(state, open) ? state.table.now.length : open.row;
  const [first = []] = paste;
  // Without a tab, it is a text of several lines, and so is every plain text in a page.
  if (as === 'text/plain' && (first.length === 1 || isInText)) return null;
  const closed = closeCell(state);
  const { now } = closed.table;
  const size = {
    rows: Math.max(now.length, row + paste.length),
    columns: Math.max(now[0]?.length ?? 0, column + first.length),
  };
  const next = Array.from({ length: size.rows }, (_, down) =>
    Array.from({ length: size.columns }, (_, right) => paste[down - row]?.[right - column] ?? now[down]?.[right] ?? ''),
  );
  const table = change(closed.table, next);
  const isLarger = size.rows > now.length || size.columns > (now[0]?.length ?? 0);
  const filled = { ...closed, table, ...(isLarger && { addedFrom: withOrigin(closed, table.now, open) }) };
  if (!isInText) return openCell(filled, { row, column }, isInText, { isBlock: paste.length * first.length > 1 });
  return click(filled, [row + paste.length - 1, column + first.length - 1], isInText);
}

const withOrigin = ({ addedFrom }: TableState, cells: Cells, open: OpenCell) => new Map([...addedFrom, [cells, open]]);

function addRow(state: TableState, open: OpenCell, column: number, isInText: boolean): TableState {
  const closed = closeCell(state);
  const { now } = closed.table;
  const table = change(closed.table, [...now, Array.from({ length: now[0]?.length ?? 0 }, () => '')]);
  const addedFrom = withOrigin(closed, table.now, open);
  return openCell({ ...closed, table, addedFrom }, { row: now.length, column }, isInText);
}

function press(state: TableState, open: OpenCell, key: string, isInText: boolean): TableState | null {
  const { row, column, field, isSelected } = open;
  const { length: rows, 0: { length: columns } = [] } = state.table.now;
  const go = (down: number, right: number, changes?: Partial<OpenCell>) =>
    openCell(closeCell(state), { row: row + down, column: column + right }, isInText, changes);
  const put = (changes: Partial<OpenCell>) => ({ ...state, open: { ...open, ...changes } });
  const isLast = row === rows - 1;
  const needsRow = isLast && open.wasEmpty && field.text !== '';
  if (open.isBlock && !/Enter|Tab|Escape/.test(key)) return null;
  const arrow = ARROWS[key];
  if (arrow && (isSelected || open.isTypedOver)) {
    const [down, right] = arrow;
    if (key === 'ArrowDown' && needsRow) return addRow(state, open, column, isInText);
    if (state.table.now[row + down]?.[column + right] !== undefined) return go(down, right);
    if (isSelected) return null;
  }
  if (isTextKey(key)) {
    // In a page, these keys lead out of the cell.
    if (isInText && key.startsWith('Control')) return null;
    if (isSelected)
      return /Delete|Backspace/.test(key) ? openCell(closeCell(put({ field: fieldWith('') })), open, isInText) : null;
    const next = pressTextKey(field, key);
    const isStuck = isInText && key.includes('Arrow') && next.caret === field.caret && next.anchor === field.anchor;
    if (!isStuck) return put({ field: next, hasTyped: open.hasTyped || next.text !== field.text });
    const place = row * columns + column + (key === 'ArrowLeft' ? -1 : 1);
    if (!/^Arrow/.test(key) || place < 0 || place >= rows * columns) return null;
    const moved = click(state, [Math.floor(place / columns), place % columns], isInText);
    return key === 'ArrowLeft' || !moved?.open
      ? moved
      : { ...moved, open: { ...moved.open, field: pressTextKey(moved.open.field, 'Home') } };
  }
  switch (key) {
    case 'Tab':
      if (column < columns - 1) return go(0, 1);
      if (isLast && isInText) return null;
      return isLast ? addRow(state, open, 0, isInText) : go(1, -column);
    case 'Shift+Tab':
      if (column > 0) return go(0, -1);
      return row > 0 ? go(-1, columns - 1) : null;
    case 'Enter':
      if (isSelected) return put({ isSelected: false, isBlock: false, isEntered: false });
      if (!isLast) return isInText ? click(state, [row + 1, column], isInText) : go(1, 0);
      if (isInText) return null;
      return needsRow ? addRow(state, open, column, isInText) : go(0, 0, { isEntered: true, isSelected: true });
    case 'Shift+Enter':
      return isInText || isSelected || row === 0 ? null : go(-1, 0);
    case 'Alt+Enter':
      return isInText || isSelected ? null : put({ field: insertText(field, '\n'), hasTyped: true });
    case 'Escape':
      if (isInText) return state;
      return isSelected ? closeCell(state) : go(0, 0);
    case 'F2':
      return isSelected ? put({ isSelected: false, isEntered: false }) : null;
    case 'Control+c': {
      const copied = selectedText(field);
      return copied && !copied.includes('\n') ? { ...state, copied } : null;
    }
    case 'Control+v':
      if (!state.copied) return null;
      if (!isSelected) return write(state, open, state.copied, isInText);
      return pasteCells(state, open, { paste: [[state.copied]], as: 'text/html' }, isInText);
  }
  return null;
}
