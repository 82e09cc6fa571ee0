/** Decides which pictures of a board guests can load. */
import * as Y from 'yjs';
import { visitFields } from '../../../src/shared/assets/assetFields.ts';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { recordOf, textOf } from '../../../src/shared/records/looseValues.ts';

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

/**
 * Returns the pictures that guests can load when `content` is on the board. `content` is plain data. Guests must not add such
 * pictures: they know the ids of the source photos, so they could write one into any node and load it.
 */
export function loadablePicturesIn(content: unknown): Set<string> {
  const ids = new Set<string>();
  visitFields(content, (field, value) => {
    if (field !== 'data') return;
    const data = recordOf(value);
    for (const id of SHOWN_FIELDS.map((name) => textOf(data[name]))) if (id) ids.add(id);
  });
  return ids;
}
