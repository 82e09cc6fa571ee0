/** Describes which board or account owns the images of a board, and finds the asset ids in copied nodes. */

import { assetIdKeys, assetIdListKeys } from '../../../shared/board/assets/boardAssetReferenceKeys.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { isRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../bridge/index.ts';

export interface AssetImportContext {
  teamOrganizationId?: string | null;
  liveBoardId?: string | null;
  canvasId?: BoardId | null;
  /** The board that grants read access to the images, if it is another one. */
  assetReadBoardId?: string | null;
  assetReferencesFresh?: unknown;
  accountScope?: AccountScope | null;
}

export interface AssetImportScope {
  teamOrganizationId: string | null;
  originScope: 'shared' | 'local';
  boardId: ProjectId | null;
  canvasId: BoardId | null;
  assetReadBoardId: string | null;
  assetReferencesFresh: boolean;
  accountScope: AccountScope | null;
}

export function snapshotAssetImportScope(context: AssetImportContext | null | undefined): AssetImportScope | null {
  if (!context) return null;
  const { accountScope } = context;
  return {
    teamOrganizationId: context.teamOrganizationId ?? null,
    originScope: context.assetReadBoardId ? 'shared' : 'local',
    boardId: context.liveBoardId ?? null,
    canvasId: context.canvasId ?? null,
    assetReadBoardId: context.assetReadBoardId ?? null,
    assetReferencesFresh: context.assetReferencesFresh === true,
    accountScope: accountScope ? { userId: accountScope.userId, generation: accountScope.generation } : null,
  };
}

export interface NodeAssetReference {
  path: readonly (string | number)[];
  sourceAssetId: string;
}

const ID_KEYS: ReadonlySet<string> = new Set(assetIdKeys);
const LIST_KEYS: ReadonlySet<string> = new Set(assetIdListKeys);

/** Returns all asset ids in the data with their paths, depth first. */
export function collectNodeAssetReferences(data: unknown): NodeAssetReference[] {
  const found: NodeAssetReference[] = [];
  const add = (path: readonly (string | number)[], value: unknown) => {
    const sourceAssetId = textOf(value);
    if (sourceAssetId) found.push({ path, sourceAssetId });
  };
  const visit = (value: unknown, path: readonly (string | number)[]): void => {
    if (Array.isArray(value)) {
      for (const [index, item] of value.entries()) visit(item, [...path, index]);
      return;
    }
    if (!isRecord(value)) return;
    for (const [key, item] of Object.entries(value)) {
      const here = [...path, key];
      if (ID_KEYS.has(key) || LIST_KEYS.has(key)) {
        if (Array.isArray(item)) for (const [index, id] of item.entries()) add([...here, index], id);
        else add(here, item);
      }
      visit(item, here);
    }
  };
  visit(data, []);
  return found;
}

export interface BoardAssetReferenceClaim {
  nodeId: string;
  path: string;
  assetId: string;
  assetObjectId: string;
}

interface PasteRecord {
  plan?: { assetTransfer?: { status?: unknown } | null } | null;
  assetReadBoardId?: string | null;
  nodes?: readonly BoardNode[];
  /** The stored object id of each asset id. */
  transferredAssets?: ReadonlyMap<string, string>;
}

/** Returns the asset references that the target board has to register after its images were copied. */
export function transferReferenceClaims(
  { plan, assetReadBoardId, nodes = [], transferredAssets = new Map() }: PasteRecord,
  targetBoardId: ProjectId | null | undefined,
): { ok: boolean; claims: { boardId: ProjectId; claims: readonly BoardAssetReferenceClaim[] } | null } {
  if (recordOf(plan?.assetTransfer).status !== 'materialized' || assetReadBoardId) return { ok: true, claims: null };
  const claims = nodes.flatMap(({ id: nodeId, data }) =>
    collectNodeAssetReferences(data).flatMap(({ path, sourceAssetId: assetId }) => {
      const assetObjectId = transferredAssets.get(assetId);
      return assetObjectId ? { nodeId, path: ['data', ...path].join('.'), assetId, assetObjectId } : [];
    }),
  );
  return targetBoardId && claims.length
    ? { ok: true, claims: { boardId: targetBoardId, claims } }
    : { ok: false, claims: null };
}
