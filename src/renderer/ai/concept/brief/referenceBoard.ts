/**
 * Combines several reference pictures into one, with labels. The image model sees each material without the light and
 * perspective of the room, and receives one picture instead of many.
 */
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { readPictureFile } from '../../../board/nodes/picture/readPicture.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import { type PictureUse, storePicture } from '../../run/storePicture.ts';
import { SURFACE_IDS } from '../room/roomShape.ts';
import type { ConceptBrief } from './conceptBrief.ts';
import { SURFACE_LABELS } from './conceptPrompt.ts';
import { cutOutOf, drawCutOut } from './surfaceCutOuts.ts';

export type ReferenceBoard = {
  assetId: string;
  /** The ids of the surfaces or items in the picture, in order. */
  ids: string[];
  labels: string[];
};

interface Reference {
  id: string;
  label: string;
  read: () => Promise<Blob>;
}

const CELL = 480;
const CAPTION = 44;
const MOST_COLUMNS = 4;

/**
 * Combines the materials of the surfaces, and the cut-outs of the design reference. Returns null if no surface has a
 * picture.
 */
export async function storeFaceBoard(brief: ConceptBrief, use: PictureUse): Promise<ReferenceBoard | null> {
  const { domain, surfaces, designReference } = brief;
  const references: Reference[] = [];
  for (const id of SURFACE_IDS) {
    const label = SURFACE_LABELS[domain][id];
    const { materialSelection: material } = surfaces[id];
    const corners = cutOutOf(brief, id);
    if (material) {
      references.push({ id, label, read: () => readPictureFile(assetsOfBoard(material.boardId), material.assetId) });
    } else if (designReference && corners) {
      try {
        const picture = await drawCutOut(designReference, corners);
        references.push({ id, label, read: async () => picture });
      } catch (error) {
        // The whole photo is sent as well.
        console.warn('[concept] a surface could not be cut out of the design reference:', messageOf(error));
      }
    }
  }
  return storeBoard(references, use);
}

/**
 * Combines the furniture pictures, with the same numbers as the labels in the view of the room. Items without a
 * picture, for example because they were removed from the online library, are left out: the model only sees them in
 * that view. Returns null if there are no others.
 */
export async function storeFurnitureBoard(
  { furniture }: ConceptBrief,
  use: PictureUse,
): Promise<ReferenceBoard | null> {
  const read = furniture.map(async ({ itemId: id }, index): Promise<Reference[]> => {
    const picture = await readItemPicture(id).catch((error) => {
      console.warn('[concept] a piece of furniture is sent without its picture:', messageOf(error));
      return null;
    });
    return picture ? [{ id, label: String(index + 1), read: async () => picture }] : [];
  });
  try {
    return await storeBoard((await Promise.all(read)).flat(), use);
  } catch (error) {
    console.warn('[concept] the furniture is sent without its pictures:', messageOf(error));
    return null;
  }
}

async function readItemPicture(id: string): Promise<Blob> {
  const { item } = await invokeMain('online-library:detail', { id });
  const { thumbnailUrl: url, updatedAt } = item;
  const { buffer, contentType } = await invokeMain('online-library:cache-media', {
    url,
    updatedAt,
    returnBuffer: true,
  });
  return new Blob([Uint8Array.from(buffer ?? [])], { type: contentType ?? 'image/webp' });
}

async function storeBoard(references: readonly Reference[], use: PictureUse): Promise<ReferenceBoard | null> {
  if (!references.length) return null;
  const pictures = await Promise.all(references.map(async ({ read }) => createImageBitmap(await read())));
  const columns = Math.min(MOST_COLUMNS, references.length);
  const rows = Math.ceil(references.length / columns);
  const canvas = new OffscreenCanvas(columns * CELL, rows * (CELL + CAPTION));
  const pen = canvas.getContext('2d');
  if (!pen) throw new Error('The references could not be drawn.');
  pen.fillStyle = '#fff';
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.font = '600 24px sans-serif';
  pen.textAlign = 'center';
  pen.textBaseline = 'middle';
  pictures.forEach((picture, index) => {
    const [left, top] = [(index % columns) * CELL, Math.floor(index / columns) * (CELL + CAPTION)];
    const side = Math.min(picture.width, picture.height);
    const [x, y] = [(picture.width - side) / 2, (picture.height - side) / 2];
    pen.drawImage(picture, x, y, side, side, left + 4, top + CAPTION, CELL - 8, CELL - 4);
    pen.fillStyle = '#1a1a1a';
    pen.fillText(references[index]?.label ?? '', left + CELL / 2, top + CAPTION / 2);
    picture.close();
  });
  const assetId = await storePicture(await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.88 }), use);
  return { assetId, ids: references.map(({ id }) => id), labels: references.map(({ label }) => label) };
}
