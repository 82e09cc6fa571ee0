/*
 * Checks the collectors, the claim handling and the import cleanup with small records, mostly
 * against whole lists, so that order, duplicates and exact refIds count. One board is read both as
 * a parsed record and as a database row whose nested values are JSON text. The claim tests cover
 * the digest, its stamping into a row and the refusals. The import test replaces the account check
 * to simulate a change between two objects.
 */
import { describe, expect, it } from 'vitest';
import { collectAssetIdsDeep, collectBoardAssetIds } from '../../../shared/board/assets/boardAssetIdCollector.ts';
import { collectHistoryAssetReferences, collectLocalLibraryAssetReferences } from './assetReferenceCollectors.ts';
import { buildClaimRequirementFence } from './boardAssetReferenceClaimFence.ts';
import { referenceClaimsForBoard, stampAssetReferenceClaimRequirement } from './boardAssetReferenceClaims.ts';
import { scheduleAbortedBoardImportAssets } from './boardImportAssetCleanupService.ts';

const claim = (nodeId: string) => ({
  assetId: 'a'.repeat(64),
  assetObjectId: '11111111-1111-4111-8111-111111111111',
  nodeId,
  path: 'data.assetId',
});

it('finds every asset of a board, in a parsed record and in a database row', () => {
  // An id of '' gives way to nodeId, so the second node is n1. An id of two spaces does not: that
  // node is named node-2 after its index, and its nodeId is unused.
  const board = {
    id: 'b1',
    thumbnailAssetId: 'thumb',
    nodes: [
      null,
      { id: '', nodeId: 'n1', assetId: ' own ', data: { referenceAssetIds: ['r1', '', 'r2'], assetId: 'own' } },
      { id: '  ', nodeId: 'unused', data: { images: [{ assetId: 'deep' }] } },
    ],
    globalReferences: [{ asset_id: 'g1', label: 'Oak' }],
    objectAnalysis: { objects: { 'sofa /1': { maskAssetId: 'm1' } } },
  };
  // The asset own comes twice with the same refId, because entries are not merged. The empty text
  // between r1 and r2 still takes up index 1.
  const found = [
    ['thumb', 'board:b1:thumbnail'],
    ['own', 'board:b1:node:n1'],
    ['r1', 'board:b1:node:n1:data.referenceAssetIds.0'],
    ['r2', 'board:b1:node:n1:data.referenceAssetIds.2'],
    ['own', 'board:b1:node:n1'],
    ['deep', 'board:b1:node:node-2:data.images.0.assetId'],
    ['g1', 'board:b1:global:g1'],
    ['m1', 'board:b1:objectAnalysis:objects.sofa__1.maskAssetId'],
  ];
  const row = {
    board_id: 'b1',
    thumbnail_asset_id: 'thumb',
    nodes_json: JSON.stringify(board.nodes),
    global_references_json: JSON.stringify(board.globalReferences),
    object_analysis_json: JSON.stringify(board.objectAnalysis),
  };
  for (const form of [board, row]) {
    expect(collectBoardAssetIds(form, { withEntries: true }).map(({ assetId, refId }) => [assetId, refId])).toEqual(
      found,
    );
  }
  // Without entries each id is listed once, in the order in which it is first met.
  expect(collectBoardAssetIds(row)).toEqual(['thumb', 'own', 'r1', 'r2', 'deep', 'g1', 'm1']);
  expect(collectAssetIdsDeep({ a: [{ assetIds: ['x', 'y'] }] }, new Set(['x']))).toBe(1);
  expect(collectBoardAssetIds({ nodes_json: '{broken', object_analysis_json: '[]' })).toEqual([]);
});

describe('claims of a new board', () => {
  const fence = 'board-asset-claims-v1:8770a895bd309f79f59bef25240b3df8c43c9500bcd0e9c4345da8914dee84cd';

  it('get the same digest as on the server, in any order', () => {
    // The extra label must not reach the hash, and reversed claims must be sorted back into the
    // same order.
    const claims = [{ ...claim('node-1'), label: 'dropped' }, claim('node-10')];
    expect(buildClaimRequirementFence(claims)).toBe(fence);
    expect(buildClaimRequirementFence(claims.toReversed())).toBe(fence);
    const row = { id: 'b1', last_mutation_id: 'before' };
    expect(stampAssetReferenceClaimRequirement(row, { boardId: 'b1', claims }, 'b1').last_mutation_id).toBe(fence);
    // Without claims the very same row object comes back, not a copy.
    expect(stampAssetReferenceClaimRequirement(row, null, 'b1')).toBe(row);
  });

  // The first three values fail the check of the set itself: b2 is not allowed, the list is empty,
  // or the keys are not exactly boardId and claims. The list with null passes that check and is
  // refused only when the digest is built, with the same error code.
  it.each([
    ['another board', { boardId: 'b2', claims: [claim('n')] }],
    ['no claims', { boardId: 'b1', claims: [] }],
    ['a third field', { boardId: 'b1', claims: [claim('n')], more: 1 }],
    ['an empty claim', { boardId: 'b1', claims: [null] }],
  ])('are refused with %s', (_case, value) => {
    expect(() => stampAssetReferenceClaimRequirement({ last_mutation_id: null }, value, 'b1')).toThrow(
      'board_asset_reference_claim_scope_invalid',
    );
  });

  // The request allows b2, so its claims are valid, but they count for b2 alone.
  it('of another board in the same request are ignored', () => {
    expect(referenceClaimsForBoard({ boardId: 'b2', claims: [claim('n')] }, 'b1', ['b1', 'b2'])).toEqual([]);
  });
});

it('lists the assets of a history entry once for each place', () => {
  const entry = {
    history_id: 'ignored',
    id: 'h1',
    board_id: 'b1',
    source_asset_id: 'one',
    assetId: 'one',
    connected_nodes: JSON.stringify([null, { data: { assetId: 'two' } }, { id: 'n3', assetId: 'three' }]),
    options: { endAssetId: 'end', passes: [{ 'mask /a': { maskAssetId: 'm' } }], assetId: ['not', 'a', 'text'] },
  };
  expect(collectHistoryAssetReferences(entry).map(({ assetId, refId }) => [assetId, refId])).toEqual([
    ['one', 'history:h1:source'],
    ['one', 'history:h1:result'],
    ['end', 'history:h1:end'],
    ['two', 'history:h1:connected:connected-1'],
    ['three', 'history:h1:connected:n3'],
    ['end', 'history:h1:option:endAssetId'],
    ['m', 'history:h1:option:passes.0.mask__a.maskAssetId'],
  ]);
  expect(collectHistoryAssetReferences({ ...entry, id: ' ' })).toEqual([]);
  // The repeated item is listed once; the item without an asset and the null add nothing.
  const item = { id: 'i1', asset_id: 'a1' };
  expect(collectLocalLibraryAssetReferences([item, item, { id: 'i2' }, null])).toEqual([
    { assetId: 'a1', refType: 'local_library_item', refId: 'library:item:i1' },
  ]);
});

it('keeps the objects of an interrupted import, and stops after an account change', async () => {
  const assets = ['1', '2', '2', '3'].map((id) => ({ assetId: id, asset_object_id: `object-${id}` }));
  expect(await scheduleAbortedBoardImportAssets({ userId: 'u', assets })).toMatchObject({ ok: true, protected: 3 });

  let checks = 0;
  const assertAccountCurrent = () => {
    checks += 1;
    // The check runs before and after each lookup. Object 1 uses calls 1 and 2. Object 2 passes
    // call 3 and fails on call 4, after its lookup. Object 3 fails on call 5, before its lookup.
    // That makes one protected and two failed.
    if (checks > 3) throw Object.assign(new Error('moved'), { code: 'asset_write_account_changed' });
  };
  const answer = await scheduleAbortedBoardImportAssets({ userId: 'u', assets }, { assertAccountCurrent });
  expect(answer).toMatchObject({ ok: false, scheduled: 0, protected: 1, failed: 2 });
  expect(await scheduleAbortedBoardImportAssets({ userId: 'u', assets: [{ assetId: '1' }] })).toMatchObject({
    reason: 'invalid_exact_assets',
  });
});
