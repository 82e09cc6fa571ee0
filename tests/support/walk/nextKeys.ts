/** The keys that a person presses after using a control, and what they do to the text or item that the person works on. */
import { isDeepStrictEqual } from 'node:util';
import type { Stroke } from '../typing/typist.ts';

/** A text, a shape, a cell or anything else that a person works on. */
export interface Item {
  id: string;
  text: string;
  /** Everything else that can change, such as its position and colors. */
  look?: unknown;
}

export interface NextKeys {
  name: string;
  /** Pressed before the control is used. */
  before: readonly Stroke[];
  keys: readonly Stroke[];
  /** Returns whether the keys reached the item with this id, and no other. */
  hasWorked(id: string, before: readonly Item[], after: readonly Item[]): boolean;
}

export const WORD = 'oakfloor';
const [START, SELECTED, END] = ['oak', 'fl', 'oor'] as const;
/** On most pages, the first letters are shortcuts as well, and the space presses the button that has the focus. */
const LETTERS = 'ht 창';

const without = (items: readonly Item[], id: string) => items.filter((item) => item.id !== id);
const isLeft = (id: string, before: readonly Item[], after: readonly Item[]) =>
  isDeepStrictEqual(without(after, id), without(before, id));
const times = (key: string, count: number): string[] => Array<string>(count).fill(key);

function typeInWord(selected: string): NextKeys {
  return {
    name: selected ? 'replace the selected letters' : 'type on',
    before: [
      { text: WORD },
      ...times('ArrowLeft', SELECTED.length + END.length),
      ...times('Shift+ArrowRight', selected.length),
    ],
    keys: [{ text: LETTERS }],
    hasWorked(id, before, after) {
      const [was = '', is = ''] = [before, after].map((items) => items.find((item) => item.id === id)?.text);
      // The control can have changed the text, for example if it was "Undo".
      const isInText = was.includes(WORD)
        ? is === was.replace(START + selected, START + LETTERS)
        : is.replace(LETTERS, '') === was;
      return isLeft(id, before, after) && isInText && is.includes(LETTERS);
    },
  };
}

export const NEXT_IN_TEXT: readonly NextKeys[] = [typeInWord(''), typeInWord(SELECTED)];

export const nextWithItem = (duplicate = 'Control+d'): readonly NextKeys[] => [
  {
    name: 'move',
    before: [],
    keys: ['ArrowRight'],
    hasWorked: (id, before, after) =>
      before.length === after.length && isLeft(id, before, after) && !isDeepStrictEqual(before, after),
  },
  {
    name: 'delete',
    before: [],
    keys: ['Delete'],
    hasWorked: (id, before, after) => isDeepStrictEqual(after, without(before, id)),
  },
  {
    name: 'duplicate',
    before: [],
    keys: [duplicate],
    hasWorked: (_, before, after) =>
      after.length === before.length + 1 && before.every(({ id }) => after.some((item) => item.id === id)),
  },
  {
    name: 'undo',
    before: [],
    keys: ['Control+z'],
    hasWorked: (_, before, after) => !isDeepStrictEqual(before, after),
  },
];
