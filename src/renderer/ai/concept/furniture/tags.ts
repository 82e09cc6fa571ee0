/** The small labels on the furniture, which say where its look comes from. The image model reads them in the picture. */
import type { ConceptBrief } from '../brief/conceptBrief.ts';

export const OWN_PHOTO_TAG = '★';

/** By the id of the volume: the number of its item on the picture of the furniture, or the mark of the own photo. */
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
