/**
 * Tells whether the body that the server holds is one that this window's body grew out of. A row's revision alone does
 * not: another computer may have starred the row, edited another board of it, or an answer may have been lost.
 */
import { boardBodyFingerprint, valueFingerprint } from '../../../shared/board/content/fingerprint.ts';
import type { BoardContent } from '../../../shared/board/model.ts';

/** The planning belongs to the row and is shared by its canvases, so it is compared apart. */
export interface BodyPrint {
  canvas: string;
  planning: string;
}

const MOST_ANCESTORS = 24;

export type Reconciled =
  /** Nothing foreign has come; this body may be written over the server's. */
  | { kind: 'own' }
  /** Each side changed another part: this is both. */
  | { kind: 'joined'; content: BoardContent }
  | { kind: 'conflict' };

export function printOf(boardId: string, content: BoardContent): BodyPrint {
  return { canvas: boardBodyFingerprint(boardId, content), planning: valueFingerprint(content.planning) };
}

/** The first one says what the server held and always stays; without it nothing may pass for the server's. */
export function withAncestor([first, ...later]: readonly BodyPrint[], print: BodyPrint): BodyPrint[] {
  return first ? [first, ...later.slice(1 - MOST_ANCESTORS), print] : [];
}

export function isSamePrint(print: BodyPrint, other: BodyPrint | undefined): boolean {
  return print.canvas === other?.canvas && print.planning === other.planning;
}

/** The first ancestor is what the server is known to have held; later ones were sent since. */
export function reconcileBody(input: {
  boardId: string;
  mine: BoardContent;
  theirs: BoardContent;
  ancestors: readonly BodyPrint[];
}): Reconciled {
  const { boardId, mine, theirs, ancestors } = input;
  const [my, their] = [printOf(boardId, mine), printOf(boardId, theirs)];
  const isForeign = (part: keyof BodyPrint) =>
    their[part] !== my[part] && !ancestors.some((ancestor) => ancestor[part] === their[part]);
  const isUntouched = (part: keyof BodyPrint) => my[part] === ancestors[0]?.[part];

  const foreign = (['canvas', 'planning'] as const).filter(isForeign);
  if (foreign.length === 0) return { kind: 'own' };
  if (!foreign.every(isUntouched)) return { kind: 'conflict' };
  const canvas = foreign.includes('canvas') ? theirs : mine;
  const { planning } = foreign.includes('planning') ? theirs : mine;
  return { kind: 'joined', content: Object.freeze({ ...canvas, planning }) };
}
