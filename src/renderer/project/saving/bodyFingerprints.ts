/**
 * Tells whether the body that the server holds is one that this window's body grew out of. A row's revision alone does
 * not: another computer may have starred the row, edited another board of it, or an answer may have been lost.
 */
import { boardBodyFingerprint, valueFingerprint } from '../../../shared/board/content/fingerprint.ts';
import type { BoardContent } from '../../../shared/board/model.ts';

/** The planning belongs to the row and is shared by its canvases, so it is compared apart. */
export interface BodyFingerprint {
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

export function fingerprintOf(boardId: string, content: BoardContent): BodyFingerprint {
  return { canvas: boardBodyFingerprint(boardId, content), planning: valueFingerprint(content.planning) };
}

/** The first one says what the server held and always stays; without it nothing may pass for the server's. */
export function withAncestor(
  [first, ...later]: readonly BodyFingerprint[],
  fingerprint: BodyFingerprint,
): BodyFingerprint[] {
  return first ? [first, ...later.slice(1 - MOST_ANCESTORS), fingerprint] : [];
}

export function isSameFingerprint(fingerprint: BodyFingerprint, other: BodyFingerprint | undefined): boolean {
  return fingerprint.canvas === other?.canvas && fingerprint.planning === other.planning;
}

/** The first ancestor is what the server is known to have held; later ones were sent since. */
export function reconcileBody(input: {
  boardId: string;
  mine: BoardContent;
  theirs: BoardContent;
  ancestors: readonly BodyFingerprint[];
}): Reconciled {
  const { boardId, mine, theirs, ancestors } = input;
  const [my, their] = [fingerprintOf(boardId, mine), fingerprintOf(boardId, theirs)];
  const isForeign = (part: keyof BodyFingerprint) =>
    their[part] !== my[part] && !ancestors.some((ancestor) => ancestor[part] === their[part]);
  const isUntouched = (part: keyof BodyFingerprint) => my[part] === ancestors[0]?.[part];

  const foreign = (['canvas', 'planning'] as const).filter(isForeign);
  if (foreign.length === 0) return { kind: 'own' };
  if (!foreign.every(isUntouched)) return { kind: 'conflict' };
  const canvas = foreign.includes('canvas') ? theirs : mine;
  const { planning } = foreign.includes('planning') ? theirs : mine;
  return { kind: 'joined', content: Object.freeze({ ...canvas, planning }) };
}
