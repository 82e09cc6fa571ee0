/** Edits of the furniture in a brief. Each returns the changed fields. */
import type { ConceptBrief, FurnitureItem } from '../brief/conceptBrief.ts';
import { type FurnitureKindId, furnitureKind } from './kinds.ts';
import { clampMockup, duplicateMockup, fitSide, MOST_MOCKUPS, type Mockup, placeMockup } from './mockups.ts';

type Furniture = Pick<ConceptBrief, 'furniture' | 'furnitureMockups'>;

export interface NewFurniture {
  kind: FurnitureKindId;
  item?: FurnitureItem;
  /** Width, depth and height. Defaults to the usual size of the kind. */
  sizeMm?: readonly number[];
}

/** Returns null if the room already contains the maximum number of pieces. */
export function addFurniture(
  brief: ConceptBrief,
  { kind, item, sizeMm = furnitureKind(kind).size }: NewFurniture,
): (Furniture & { id: string }) | null {
  const { furniture, furnitureMockups, dimensions } = brief;
  if (furnitureMockups.length >= MOST_MOCKUPS) return null;
  const [widthMm = 1000, depthMm = 1000, heightMm = 1000] = sizeMm.map(fitSide);
  const id = crypto.randomUUID();
  const mockup = placeMockup(
    {
      id,
      kind,
      x: 0,
      z: 0,
      yaw: 0,
      widthMm,
      depthMm,
      heightMm,
      liftMm: 0,
      mirror: false,
      itemId: item?.itemId ?? null,
      ownPhoto: false,
    },
    furnitureMockups,
    dimensions,
  );
  const isKnown = !item || furniture.some(({ itemId }) => itemId === item.itemId);
  return {
    id,
    furniture: isKnown ? furniture : [...furniture, item],
    furnitureMockups: [...furnitureMockups, mockup],
  };
}

export function changeMockup(
  { furnitureMockups, dimensions }: ConceptBrief,
  id: string,
  changes: Partial<Mockup>,
): Pick<ConceptBrief, 'furnitureMockups'> {
  return {
    furnitureMockups: furnitureMockups.map((mockup) =>
      mockup.id === id ? clampMockup({ ...mockup, ...changes }, dimensions) : mockup,
    ),
  };
}

export function removeMockup({ furniture, furnitureMockups }: ConceptBrief, id: string): Furniture {
  return withUsedItems(
    furniture,
    furnitureMockups.filter((mockup) => mockup.id !== id),
  );
}

/**
 * Changes the look of a piece: an item of the library, the user's own photo, or nothing yet. Its size stays the same.
 */
export function changeMockupLook(
  { furniture, furnitureMockups }: ConceptBrief,
  id: string,
  look: FurnitureItem | 'ownPhoto' | null,
): Furniture {
  const item = look === 'ownPhoto' ? null : look;
  const isKnown = !item || furniture.some(({ itemId }) => itemId === item.itemId);
  const dressed = furnitureMockups.map((mockup) =>
    mockup.id === id ? { ...mockup, itemId: item?.itemId ?? null, ownPhoto: look === 'ownPhoto' } : mockup,
  );
  return withUsedItems(isKnown ? furniture : [...furniture, item], dressed);
}

/** Removes items that no piece uses any more. */
function withUsedItems(furniture: readonly FurnitureItem[], furnitureMockups: Mockup[]): Furniture {
  const used = new Set(furnitureMockups.map(({ itemId }) => itemId));
  return { furnitureMockups, furniture: furniture.filter(({ itemId }) => used.has(itemId)) };
}

export function copyMockup(
  brief: ConceptBrief,
  id: string,
): (Pick<Furniture, 'furnitureMockups'> & { id: string }) | null {
  const copy = duplicateMockup(brief.furnitureMockups, id, brief.dimensions);
  return copy && { id: copy.id, furnitureMockups: [...brief.furnitureMockups, copy] };
}
