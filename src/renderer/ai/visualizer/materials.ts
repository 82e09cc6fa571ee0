/** Creates materials from library items and pictures. */
import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { MaterialSize } from '../../../shared/library/materialSize.ts';
import type { FolderGroup } from '../../../shared/library/online/folderGroups.ts';
import { onlineItemName } from '../../../shared/library/online/itemName.ts';
import type { OnlineLibraryListItem } from '../../../shared/library/online/onlineRecords.ts';
import { readPicture } from '../../board/nodes/picture/readPicture.ts';
import { measuredPixels, shownWidth } from '../../board/nodes/picture/shownWidth.ts';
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

async function realSizeOf(
  { sizeWidthMm, sizeHeightMm, sizeBasis, longSideMm }: MaterialSize,
  { assetId, boardId }: Pick<SourcePicture, 'assetId' | 'boardId'>,
): Promise<Pick<SurfaceMaterial, 'widthM' | 'heightM' | 'tile'>> {
  const size = sizeWidthMm && sizeHeightMm ? { widthM: sizeWidthMm / 1000, heightM: sizeHeightMm / 1000 } : null;
  if (size && sizeBasis === 'texture_repeat') return { ...size, tile: null };
  const picture = await readPicture(assetsOfBoard(boardId), assetId);
  const pixels = measuredPixels(picture);
  picture.close();
  if (!size || sizeBasis !== 'single_tile') return { ...sizeByWidth(USUAL_MATERIAL_M, pixels), tile: null };
  const widthM = longSideMm
    ? ((longSideMm / 1000) * pixels.width) / Math.max(pixels.width, pixels.height)
    : shownWidth(pixels, { width: size.widthM, height: size.heightM });
  return { ...sizeByWidth(widthM ?? USUAL_MATERIAL_M, pixels), tile: widthM ? size : null };
}

/** Keeps the proportions of the picture, because a stretched material looks wrong. */
function sizeByWidth(widthM: number, { width, height }: Size): RealSize {
  return { widthM, heightM: (widthM * height) / width };
}

/** Every material starts in its real size. On a floor, planks and long tiles run along the depth of the room. */
export function layingFor(
  { type }: Pick<VisualizerSurface, 'type'>,
  { tile }: Pick<SurfaceMaterial, 'tile'>,
): MaterialLaying {
  const isHorizontal = tile !== null && tile.widthM > tile.heightM;
  return { ...LAYING_DEFAULTS, rotation: type === 'floor' && isHorizontal ? 90 : 0 };
}
