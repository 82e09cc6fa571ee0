/*
 * Checks how loosely typed nodes and history entries are turned into a media kind, a file
 * extension, a feature, a tool to reopen and a group. Most cases are tables whose rows pin down
 * which field wins when several are present or contradict each other. The records are written
 * inline and hold only the fields that matter for the row. The cases share no state and can run in
 * any order.
 */
import { expect, it } from 'vitest';
import {
  groupHistoryBySource,
  recognizedImageEditFeature,
  resolveAiFeatureKey,
  resultReopenTarget,
} from './featureKeys.ts';
import { findResultMediaNode, historyDownloadExtension, isVideoHistoryEntry, nodeMediaKind } from './resultRecords.ts';

// The second row shows that the node type outranks the MIME type. In the fourth, `assetType`
// 'model' alone isn't enough for a 3D model, so the asset counts as an image.
it.each([
  [{ type: 'fileLinkNode', data: { assetId: 'a' } }, 'none'],
  [{ type: 'imageDocNode', data: { mimeType: 'video/mp4' } }, 'imageEditor'],
  [{ type: 'mediaNode', data: { assetId: 'a', assetType: 'model', mimeType: 'model/gltf-binary' } }, 'model3d'],
  [{ type: 'mediaNode', data: { assetId: 'a', assetType: 'model' } }, 'image'],
  [{ type: 'mediaNode', data: { assetId: 'a', mime: 'video/webm' } }, 'video'],
])('%j shows: %s', (node, kind) => expect(nodeMediaKind(node)).toBe(kind));

// 'stl' isn't an offered format and falls back to 'glb', and 'FBX' is lower-cased. The 'mov' row
// gets its MIME type from the connected node with the role 'result'.
it.each([
  [{ type: 'THREED', format: 'stl' }, 'glb'],
  [{ type: 'THREED', options: { modelFormat: 'FBX' } }, 'fbx'],
  [{ type: 'VIDEO', connectedNodes: [{ role: 'result', mimeType: 'video/quicktime' }] }, 'mov'],
  [{ type: 'IMG2IMG', resultKind: 'Video' }, 'mp4'],
  [{ type: 'UPSCALE' }, 'png'],
])('%j is saved as %s', (entry, extension) => {
  expect(historyDownloadExtension(entry)).toBe(extension);
  expect(isVideoHistoryEntry(entry)).toBe(extension === 'mov' || extension === 'mp4');
});

// `options.feature` outranks the top-level `feature`, and a recipe outranks both, even as an empty
// object. An unknown feature becomes 'detail-edit' for IMG2IMG but null for UPSCALE.
it.each([
  [{ type: 'IMG2IMG', options: { feature: 'imgEdit' } }, 'imgEdit'],
  [{ type: 'IMG2IMG', feature: 'detail-edit', options: { feature: 'imgEdit' } }, 'imgEdit'],
  [{ type: 'IMG2IMG', options: { conceptToImageRecipe: {}, feature: 'imgEdit' } }, 'conceptToImage'],
  [{ type: 'IMG2IMG', engineName: 'Style Render 2' }, 'img2style'],
  [{ type: 'IMG2IMG', feature: 'upscaler' }, 'detail-edit'],
  [{ type: 'UPSCALE', feature: 'upscaler' }, null],
])('the feature of %j is %j', (record, feature) => expect(resolveAiFeatureKey(record)).toBe(feature));

it('recognizes only known feature names', () => {
  expect(['concept_to_image', 'Image Stylizer', 'upscaler', ''].map(recognizedImageEditFeature)).toEqual([
    'conceptToImage',
    'img2style',
    null,
    null,
  ]);
});

// The second argument describes the asset: its type switches the tool to 'threed', and its
// `historyId` 'n' replaces the entry's 'h'.
it('reopens a result in the tool that created it', () => {
  const entry = { id: 'h', type: 'IMG2IMG', options: { img2imgEdit: { domain: 'Exterior' } } };
  const edit = { tool: 'image-edit', feature: 'detail-edit', historyId: 'h' };
  expect(resultReopenTarget(entry)).toEqual({ ...edit, domain: 'architecture' });
  expect(resultReopenTarget(entry, { assetType: 'model_3d', historyId: 'n' })).toEqual({
    tool: 'threed',
    historyId: 'n',
  });
});

// 'b' has no source and forms a group under its own id. Groups and their entries are expected in
// input order.
it('groups results by their source image', () => {
  const entry = (id: string, createdAt: string, sourceAssetId?: string) => ({
    id,
    createdAt,
    sourceAssetId: sourceAssetId ?? null,
  });
  const groups = groupHistoryBySource([
    entry('a', '2026-01-03', 's'),
    entry('b', '2026-01-04'),
    entry('c', '2026-01-05', 's'),
  ]);
  expect(groups.map(({ key, entries }) => [key, entries.map(({ id }) => id)])).toEqual([
    ['source:s', ['a', 'c']],
    ['entry:b', ['b']],
  ]);
});

// The node 'other' exists but shows the asset 'b', so the first node that shows 'a' is used
// instead.
it('finds the node of a result unless the node shows another image by now', () => {
  const node = (id: string, assetId: string) => ({ id, type: 'mediaNode', data: { assetId } });
  const nodes = [node('other', 'b'), node('first', 'a'), node('second', 'a')];
  expect(findResultMediaNode(nodes, { resultAssetId: 'a', resultNodeId: 'second' })).toBe('second');
  expect(findResultMediaNode(nodes, { resultAssetId: 'a', resultNodeId: 'other' })).toBe('first');
  expect(findResultMediaNode(nodes, { resultAssetId: null })).toBeNull();
});
