/** Creates materials from library items and pictures. */
import { codedError } from '../../../shared/errors/codedError.ts';
import type { MaterialSize } from '../../../shared/library/materialSize.ts';
import type { FolderGroup } from '../../../shared/library/online/folderGroups.ts';
import { onlineItemName } from '../../../shared/library/online/itemName.ts';
import type { OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { readPicture } from '../../board/nodes/picture/readPicture.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import type { SourcePicture } from '../kit/source/sourcePicture.ts';
import {
  LAYING_DEFAULTS,
  type MaterialLaying,
  type RealSize,
  type SurfaceMaterial,
  USUAL_MATERIAL_M,
  type VisualizerSurface,
} from './surfaces.ts';

/** The real size of most pictures is unknown, so the user can enter it. */
export async function materialOfPicture(source: SourcePicture): Promise<SurfaceMaterial> {
  const { assetId, boardId, name, materialSize = {} } = source;
  return { assetId, boardId, name, ...(await realSizeOf(materialSize, source)), online: null };
}

interface Found {
  groups: readonly FolderGroup[];
  search: string;
  /** True if the user has selected the folder. False if the material was found in another way, such as a search. */
  isFolderChosen: boolean;
}

/** Stores the picture as an asset of the account, so that it is also available offline. */
export async function materialOfItem(item: OnlineLibraryListItem, found: Found): Promise<SurfaceMaterial> {
  const { id, updatedAt, folderId } = item;
  const answer = await invokeMain('online-library:materialize-reference', { itemId: id, updatedAt });
  if (!answer.success) throw codedError('material_not_readable');
  const group = found.groups.find(({ folderIds }) => folderIds.includes(folderId ?? ''));
  const folder = group?.folders.find((each) => each.id === folderId);
  return {
    assetId: answer.assetId,
    boardId: null,
    name: onlineItemName(item, i18n.language),
    ...(await realSizeOf(item, { assetId: answer.assetId, boardId: null })),
    online: {
      categoryId: group?.id ?? null,
      folderId,
      folderLabel: folder?.name ?? null,
      itemId: id,
      // For the image model, which gets its instructions in English.
      materialName: onlineItemName(item, 'en') || null,
      search: found.search || null,
      source: 'online',
    },
  };
}

/** The catalog only has the size of textures that repeat. */
async function realSizeOf(
  { sizeWidthMm, sizeHeightMm, sizeBasis }: MaterialSize,
  { assetId, boardId }: Pick<SourcePicture, 'assetId' | 'boardId'>,
): Promise<Pick<SurfaceMaterial, keyof RealSize | 'tile'>> {
  if (sizeWidthMm && sizeHeightMm && sizeBasis === 'texture_repeat') {
    return { widthM: sizeWidthMm / 1000, heightM: sizeHeightMm / 1000 };
  }
  const picture = await readPicture(assetsOfBoard(boardId), assetId);
  const { width, height } = picture;
  picture.close();
  // Keep the proportions of the picture, because a stretched material looks wrong.
  return {
    widthM: USUAL_MATERIAL_M,
    heightM: (USUAL_MATERIAL_M * height) / width,
    ...(sizeWidthMm &&
      sizeHeightMm &&
      sizeBasis === 'single_tile' && { tile: { width: sizeWidthMm, height: sizeHeightMm } }),
  };
}

/** In most pictures, planks are horizontal. On a floor, they should run along the depth of the room. */
export function layingFor({ type }: VisualizerSurface, { online }: SurfaceMaterial): MaterialLaying {
  return { ...LAYING_DEFAULTS, rotation: type === 'floor' && online?.categoryId === 'wood' ? 90 : 0 };
}
