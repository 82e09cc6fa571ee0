/**
 * The small labels on the furniture, which refer to its reference picture. The image model reads them in the picture.
 */
import type { ConceptBrief } from '../brief/conceptBrief.ts';

export const OWN_PHOTO_TAG = '★';

/**
 * Returns the labels by volume id: the number of the item in the reference picture, or the mark for the user's own
 * photo.
 */
export function mockupTags({
  furniture,
  furnitureMockups,
  ownPhoto,
}: Pick<ConceptBrief, 'furniture' | 'furnitureMockups' | 'ownPhoto'>): ReadonlyMap<string, string> {
  const numbers = new Map(furniture.map(({ itemId }, index) => [itemId, String(index + 1)]));
  const tags = furnitureMockups.flatMap((mockup): [string, string][] => {
    const tag = mockup.itemId ? numbers.get(mockup.itemId) : mockup.ownPhoto && ownPhoto && OWN_PHOTO_TAG;
    return tag ? [[mockup.id, tag]] : [];
  });
  return new Map(tags);
}
