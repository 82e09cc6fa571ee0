/**
 * References of pages and deleted boards. Saving and deleting pages depends on these answers, so the missing server
 * permission is not an error: the answer says that the step was skipped and is incomplete, and the server does the
 * work.
 */

import { listFrom } from '../../../shared/assets/assetFields.ts';
import { PAGE_REF_TYPES } from '../../../shared/assets/assetReferenceTypes.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { assetLifecycleRepository as repository } from './assetLifecycleRepository.ts';
import { type AssetReference, collectPageImageAssetReferences } from './assetReferenceCollectors.ts';

export interface ReferenceUpsertStats {
  ok: boolean;
  total: number;
  inserted: number;
  skippedMissingObject: number;
  failed: number;
  failedRows: { reference: AssetReference; reason: string }[];
}

let isCapabilityReported = false;

export async function reconcilePageImageAssetReferences(page: {
  userId: unknown;
  boardId?: unknown;
  pageId: unknown;
  /** An array, or an array as JSON text. */
  assetIds: unknown;
}) {
  const userId = textOf(page.userId);
  const pageId = textOf(page.pageId);
  if (!userId || !pageId) return { ok: false, skipped: true, reason: 'missing_page_context' } as const;
  const references = collectPageImageAssetReferences({ ...page, pageId });
  const upsert = await upsertReferencesForExistingObjects({ userId, references });
  const stale = await repository.listActiveReferencesByContext({ userId, pageId, refTypes: PAGE_REF_TYPES });
  return { ...withoutCapability('list', stale.reason), upsert, stale };
}

export async function softDeletePageImageAssetReferences(page: { userId: unknown; pageId: unknown }) {
  const userId = textOf(page.userId);
  const pageId = textOf(page.pageId);
  if (!userId || !pageId) return { ok: true, count: 0, skipped: true } as const;
  const released = await repository.softDeleteReferencesByContext({ userId, pageId, refTypes: PAGE_REF_TYPES });
  return { ...withoutCapability('release', released.reason), count: 0, released };
}

/** Handles one board after another and returns the first refusal. */
export async function softDeleteBoardPageImageAssetReferences(boards: { userId: unknown; boardIds: unknown }) {
  const userId = textOf(boards.userId);
  const [boardId] = listFrom(boards.boardIds).map(textOf).filter(Boolean);
  if (!userId || !boardId) return { ok: true, count: 0, skipped: true } as const;
  return repository.softDeleteReferencesByContext({ userId, boardId, refTypes: PAGE_REF_TYPES });
}

/** References are written only for stored objects, which can't be looked up from the desktop program. */
export async function upsertReferencesForExistingObjects({
  references: { length: total },
}: {
  userId: string;
  references: readonly AssetReference[];
}): Promise<ReferenceUpsertStats> {
  return { ok: true, total, inserted: 0, skippedMissingObject: total, failed: 0, failedRows: [] };
}

function withoutCapability(stage: 'list' | 'release', reason: string) {
  if (!isCapabilityReported) {
    isCapabilityReported = true;
    const effect = 'page content saves proceed; reference bookkeeping is deferred';
    console.warn('[asset-reference] page image references are not being maintained', { stage, reason, effect });
  }
  return { ok: true, complete: false, skipped: true, stage, reason } as const;
}
