/** Remembers which window, and which screen in it, edits a document. The claims are kept in memory only. */
import { codedError } from '../../../shared/errors/codedError.ts';

interface EditClaim {
  /** The id of the window's page. */
  holderId: number;
  /** The screen in the window; empty if the screen has no name. */
  token: string;
}

/** `onFree` is called when no window edits the document any more. */
export function createEditClaims({ onFree }: { onFree: (key: string) => void }) {
  const editHolders = new Map<string, EditClaim>();

  function drop(isDropped: (claim: EditClaim, key: string) => boolean): void {
    for (const [key, claim] of [...editHolders]) {
      if (!isDropped(claim, key)) continue;
      editHolders.delete(key);
      onFree(key);
    }
  }

  function heldElsewhere(key: string, holderId: number | null): boolean {
    const claim = editHolders.get(key);
    return claim !== undefined && claim.holderId !== holderId;
  }

  return {
    /** Without `keep` the screen releases the document that it had claimed before. */
    claim(key: string, claim: EditClaim, { keep, onlyIfFree }: { keep: boolean; onlyIfFree: boolean }): void {
      if (heldElsewhere(key, claim.holderId) || (onlyIfFree && editHolders.has(key))) throw openElsewhere();
      if (!keep) drop((held, heldKey) => heldKey !== key && isSameScreen(held, claim));
      editHolders.set(key, claim);
    },
    /** Releases one document, or all that the screen has claimed. */
    release(claim: EditClaim, key?: string): void {
      drop((held, heldKey) => isSameScreen(held, claim) && (key === undefined || heldKey === key));
    },
    releaseHolder(holderId: number): void {
      drop((held) => held.holderId === holderId);
    },
    isHeldBy(claim: EditClaim, key: string): boolean {
      const held = editHolders.get(key);
      return held !== undefined && isSameScreen(held, claim);
    },
    holderOf: (key: string): number | null => editHolders.get(key)?.holderId ?? null,
    assertNotHeldElsewhere(key: string, holderId: number | null): void {
      if (heldElsewhere(key, holderId)) throw openElsewhere();
    },
  };
}

function isSameScreen(first: EditClaim, second: EditClaim): boolean {
  return first.holderId === second.holderId && first.token === second.token;
}

function openElsewhere(): Error {
  return codedError('drawing_document_open_elsewhere');
}
