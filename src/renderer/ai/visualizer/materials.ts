/** Creates materials from library items and pictures. */
import { codedError } from '../../../shared/errors/codedError.ts';
import type { FolderGroup } from '../../../shared/library/online/folderGroups.ts';
import { onlineItemName } from '../../../shared/library/online/itemName.ts';
import type { OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import type { SourcePicture } from '../kit/source/sourcePicture.ts';
import { type MaterialLaying, type SurfaceMaterial, USUAL_MATERIAL_M, type VisualizerSurface } from './surfaces.ts';

export function materialOfPicture({ assetId, boardId, name }: SourcePicture): SurfaceMaterial {
  return { assetId, boardId, name, widthM: USUAL_MATERIAL_M, heightM: USUAL_MATERIAL_M, online: null };
}

interface Found {
  groups: readonly FolderGroup[];
  search: string;
  /** True if the user has selected the folder. False if the material was found in another way, such as a search. */
  isFolderChosen: boolean;
}

/** Stores the picture as an asset of the account, so that it is also available offline. */
export async function materialOfItem(item: OnlineLibraryListItem, found: Found): Promise<SurfaceMaterial> {
  const { id, name, updatedAt, folderId } = item;
  const answer = await invokeMain('online-library:materialize-reference', { itemId: id, updatedAt });
  if (!answer.success) throw codedError('material_not_readable');
  const group = found.groups.find(({ folderIds }) => folderIds.includes(folderId ?? ''));
  const folder = group?.folders.find((each) => each.id === folderId);
  return {
    ...{ assetId: answer.assetId, boardId: null, name: onlineItemName(item, i18n.language) },
    ...worldSizeOf(item),
    online: {
      categoryId: group?.id ?? null,
      folderId,
      folderLabel: folder?.name ?? null,
      itemId: id,
      materialName: name || null,
      search: found.search || null,
      source: 'online',
    },
  };
}

/**
 * The texture may show several planks or tiles. So the size in the catalog is only used if it refers to the whole
 * repeating texture.
 */
function worldSizeOf({ sizeWidthMm, sizeHeightMm, sizeBasis }: OnlineLibraryListItem) {
  const isRepeat = sizeBasis === 'texture_repeat' && sizeWidthMm && sizeHeightMm;
  return isRepeat
    ? { widthM: sizeWidthMm / 1000, heightM: sizeHeightMm / 1000 }
    : { widthM: USUAL_MATERIAL_M, heightM: USUAL_MATERIAL_M };
}

/** In most pictures, planks are horizontal. On a floor, they should run along the depth of the room. */
export function layingFor({ type, laying }: VisualizerSurface, { online }: SurfaceMaterial): MaterialLaying {
  const isWood = online?.categoryId === 'wood';
  return { ...laying, offsetX: 0, offsetY: 0, rotation: type === 'floor' && isWood ? 90 : 0 };
}
