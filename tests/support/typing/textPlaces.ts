/** Chooses what to do with the texts on boards, and compares their texts and places. */
import { pickFrom } from '../seededRandom.ts';
import { TEXT_KEYS } from './textField.ts';
import { type Action, applyAction, closed, type State, type TextObject } from './textObjects.ts';

const WORDS = ['Oak', 'sofa 12', '마루', '벽지 교체', '3', ' red'] as const;
const KINDS = ['text', 'note', 'shape'] as const;
const OBJECT_KEYS = [
  'Escape',
  'Enter',
  'F2',
  'Delete',
  'ArrowRight',
  'Control+a',
  'Control+c',
  'Control+x',
  'Control+z',
  'Control+z',
  'Control+Shift+z',
] as const;

/** `places` is the number of places on a board where objects can be. */
export function chooseAction(state: State, random: () => number, places: number): Action {
  const place = () => Math.floor(random() * places);
  const makers = [
    () => ({ create: pickFrom(KINDS, random), at: place() }),
    () => ({ click: place() }),
    () => ({ click: place(), isDouble: true }) as const,
    () => ({ type: pickFrom(WORDS, random) }),
    () => ({ type: pickFrom(WORDS, random) }),
    () => ({ press: pickFrom([...TEXT_KEYS, 'Enter', 'Shift+Enter'], random) }),
    () => ({ press: pickFrom(OBJECT_KEYS, random) }),
    () => ({ press: pickFrom(OBJECT_KEYS, random) }),
    () => (random() < 0.5 ? { duplicateTo: place() } : { pasteAt: place() }),
    () => ({ show: Math.floor(random() * state.sheets.length * 2) }),
  ] as const;
  for (;;) {
    const action = pickFrom<() => Action>(makers, random)();
    if (applyAction(state, action)) return action;
  }
}

/** The objects of all sheets, in an order that doesn't depend on their stacking. */
export const contentOf = (state: State) =>
  state.sheets.map((sheet) =>
    sortedTexts(closed(sheet).objects.map(({ kind, place, text }) => ({ kind, place, text }))),
  );

export function sortedTexts(texts: readonly Omit<TextObject, 'id'>[]): string[] {
  const lines = (text: string) => text.split('\n').flatMap((line) => line.trim() || []);
  return texts.map(({ kind, place, text }) => [place, kind, ...lines(text)].join(' ')).toSorted();
}

/** Returns the position in the list. */
export function nearest(places: readonly number[], wanted: number): number {
  const distances = places.map((place) => Math.abs(place - wanted));
  return distances.indexOf(Math.min(...distances));
}
