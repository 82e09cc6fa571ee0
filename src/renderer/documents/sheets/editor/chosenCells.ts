/**
 * Writes the cells that the user chooses into the open formula. The spreadsheet editor calls this because of
 * `scripts/sheetEditorRepair.ts`. Its own code writes all references again, in the order of their frames on the screen, and
 * could mix them up: =Materials!B2*C5+D3 would use other cells than those that were clicked.
 */
import type { ISequenceNode } from '@univerjs/preset-sheets-core';

interface Formula {
  /** Without the "=". */
  text: string;
  cursor: number;
}

type Reference = Pick<ISequenceNode, 'token' | 'startIndex' | 'endIndex'>;

interface Choice extends Formula {
  references: readonly Reference[];
  chosen: string;
  /** Whether the user holds Ctrl to choose more cells. */
  isAdded: boolean;
  /** What the other frames in this tab show, while the user drags the frame of a reference. */
  otherFrames: readonly string[] | null;
}

let latest: Formula | null = null;

export function withChosenCells(choice: Choice): Formula | null {
  const { text, cursor, references, chosen, isAdded, otherFrames } = choice;
  if (otherFrames) {
    const dragged = references.find(isNotIn(otherFrames, tabOf(chosen)));
    return dragged ? replace({ ...choice, chosen: withSignsOf(dragged.token, chosen) }, dragged) : null;
  }
  const before = references.find(({ endIndex }) => endIndex + 1 === cursor);
  const added = before && isAdded ? `,${chosen}` : chosen;
  latest =
    before && !isAdded
      ? replace(choice, before)
      : { text: text.slice(0, cursor) + added + text.slice(cursor), cursor: cursor + added.length };
  return latest;
}

/** Returns whether the reference before the cursor was chosen just now, so that the arrow keys change it. */
export function isJustChosen({ text, cursor }: Formula): boolean {
  return latest?.text === text && latest.cursor === cursor;
}

/** The cursor stays behind the same letter. */
function replace({ text, cursor, chosen }: Choice, { startIndex, endIndex }: Reference): Formula {
  const end = endIndex + 1;
  return {
    text: text.slice(0, startIndex) + chosen + text.slice(end),
    cursor: cursor < end ? Math.min(cursor, startIndex) : cursor + startIndex + chosen.length - end,
  };
}

/** Keeps the "$" of a reference, so that it still reads the same cells when the formula is filled down. */
function withSignsOf(token: string, chosen: string): string {
  const [first = '', last = first] = token.slice(tabOf(token).length).split(':');
  const tab = tabOf(chosen);
  const ends = chosen.slice(tab.length).split(':');
  return tab + ends.map((end, index) => fixedLike(index === 0 ? first : last, end)).join(':');
}

function fixedLike(cell: string, chosen: string): string {
  const [column = ''] = /\$?(?=[a-z])/i.exec(cell) ?? [];
  const [row = ''] = /\$?(?=\d)/.exec(cell) ?? [];
  return chosen.replace(/[a-z]+|\d+/gi, (part) => (/\d/.test(part) ? row : column) + part);
}

/** Finds the reference of a tab that has no frame. The same cell can have several. */
function isNotIn(frames: readonly string[], tab: string): (reference: Reference) => boolean {
  const left = [...frames];
  return ({ token }) => {
    const cells = token.replaceAll('$', '').toUpperCase();
    const index = left.findIndex((frame) => frame.toUpperCase() === cells);
    if (index >= 0) left.splice(index, 1);
    return index < 0 && tabOf(token) === tab;
  };
}

const tabOf = (reference: string) => reference.slice(0, reference.lastIndexOf('!') + 1);
