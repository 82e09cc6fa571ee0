/** Where materials come from, and what is known of them. */
import { codedError } from '../../../shared/errors/codedError.ts';
import type { FolderGroup } from '../../../shared/library/online/folderGroups.ts';
import type { OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { invokeMain } from '../../bridge/index.ts';
import type { SourcePicture } from '../kit/source/sourcePicture.ts';
import { type MaterialLaying, type SurfaceMaterial, USUAL_MATERIAL_M, type VisualizerSurface } from './surfaces.ts';

export function materialOfPicture({ assetId, boardId, name }: SourcePicture): SurfaceMaterial {
  return { assetId, boardId, name, widthM: USUAL_MATERIAL_M, heightM: USUAL_MATERIAL_M, online: null };
}

interface Found {
  groups: readonly FolderGroup[];
  search: string;
  /** The user has chosen the folder, and not only found the material in it. */
  isFolderChosen: boolean;
}

/** Copies the picture into the account's own assets, so that it is there without a connection, too. */
export async function materialOfItem(item: OnlineLibraryListItem, found: Found): Promise<SurfaceMaterial> {
  const { id, name, updatedAt, folderId } = item;
  const answer = await invokeMain('online-library:materialize-reference', { itemId: id, updatedAt });
  if (!answer.success) throw codedError('material_not_readable');
  const group = found.groups.find(({ folderIds }) => folderIds.includes(folderId ?? ''));
  const folder = group?.folders.find((each) => each.id === folderId);
  return {
    ...{ assetId: answer.assetId, boardId: null, name },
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

/** A picture of planks or tiles shows several of them. Its own size is only known if it is that of what repeats. */
function worldSizeOf({ sizeWidthMm, sizeHeightMm, sizeBasis }: OnlineLibraryListItem) {
  const isRepeat = sizeBasis === 'texture_repeat' && sizeWidthMm && sizeHeightMm;
  return isRepeat
    ? { widthM: sizeWidthMm / 1000, heightM: sizeHeightMm / 1000 }
    : { widthM: USUAL_MATERIAL_M, heightM: USUAL_MATERIAL_M };
}

/** Planks lie across in most pictures, but run into the room on a floor. */
export function layingFor({ type, laying }: VisualizerSurface, { online }: SurfaceMaterial): MaterialLaying {
  const isWood = online?.categoryId === 'wood';
  return { ...laying, offsetX: 0, offsetY: 0, rotation: type === 'floor' && isWood ? 90 : 0 };
}
