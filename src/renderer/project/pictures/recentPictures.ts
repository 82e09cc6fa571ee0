/**
 * Pictures that somebody else, or another computer of the account, has just added to a board: the node arrives at once,
 * the picture only after its upload.
 */
import type { BoardContent, BoardNode } from '../../../shared/board/model.ts';
import type { BoardRecord } from '../../../shared/board/records.ts';

const UPLOADED_WITHIN_MS = 180_000;

export type RecentPictures = ReturnType<typeof createRecentPictures>;

/** `savedAt` is the time of the last save on the server, if it is known: its pictures may still be uploading, too. */
export function createRecentPictures(
  { nodes }: BoardContent,
  savedAt: BoardRecord['updatedAt'] = null,
  now: () => number = Date.now,
) {
  let last: readonly BoardNode[] = nodes;
  const known = new Set(nodes.flatMap(assetsOf));
  // The clock of this computer can be slow. Missing pictures would then be requested every second for hours.
  const lastSave = Math.min(new Date(savedAt ?? 0).getTime(), now());
  const addedAt = new Map([...known].map((assetId) => [assetId, lastSave]));
  return {
    /** Call it after every edit of somebody else. */
    follow({ nodes }: BoardContent): void {
      if (nodes === last) return;
      last = nodes;
      for (const assetId of nodes.flatMap(assetsOf)) {
        if (known.has(assetId)) continue;
        known.add(assetId);
        addedAt.set(assetId, now());
      }
    },
    has: (assetId: string): boolean => now() - (addedAt.get(assetId) ?? 0) < UPLOADED_WITHIN_MS,
    delete: (assetId: string): void => void addedAt.delete(assetId),
  };
}

function assetsOf({ data: { assetId } }: BoardNode): string[] {
  return typeof assetId === 'string' && assetId ? [assetId] : [];
}
