/** Decides which pictures of a board guests can load. */
import * as Y from 'yjs';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { recordOf } from '../../../src/shared/records/looseValues.ts';

/** The fields with the pictures that a node shows. The same fields are in `pictureOf` and `documentOf` of the pages. */
const SHOWN_FIELDS = ['assetId', 'thumbnailAssetId', 'previewAssetId'] as const;

/**
 * The settings of AI images also contain pictures: the photo that was edited, and references. Guests must not load them,
 * because they may show another client's home.
 */
export function showsPicture(board: Y.Doc, assetId: string): boolean {
  const nodes = [...documentTypes(board).collections.nodes.records.values()];
  return nodes.some((node) => {
    const data: unknown = node.get('data');
    const read = (field: string) => (data instanceof Y.Map ? data.get(field) : recordOf(data)[field]);
    return SHOWN_FIELDS.some((field) => read(field) === assetId);
  });
}
