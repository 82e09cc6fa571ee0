/**
 * Sorts the folders of the catalog into groups. Folders have a single name on the server; known ones are translated.
 */
import { memberOf } from '../../records/memberOf.ts';
import type { OnlineItemCounts, OnlineLibraryFolder } from './onlineRecords.ts';

/** Maps groups and kinds to the names that a folder can have. */
const GROUPS = {
  wood: { container: ['목재', 'wood'], woodFloor: ['원목마루', 'wood floors'], veneer: ['무늬목', 'veneer'] },
  stone: {
    container: ['석재', 'stone'],
    marble: ['대리석', 'marble'],
    travertine: ['트래버틴', 'travertine'],
    terrazzo: ['테라초', 'terrazzo'],
    granite: ['화강석', 'granite'],
  },
  tile: {
    container: ['타일·벽돌', 'tiles and bricks'],
    porcelain: ['포세린 타일', 'porcelain tiles'],
    mosaic: ['장식 타일', 'decorative tiles'],
    brick: ['벽돌', 'bricks'],
  },
  wall: {
    container: ['벽 마감', 'wall finishes'],
    plaster: ['미장·페인트', 'plaster and paint'],
    concrete: ['콘크리트', 'concrete'],
    wallpaper: ['벽지', 'wallpaper'],
  },
  textile: {
    container: ['패브릭·가죽', 'textiles and leather'],
    fabric: ['패브릭', 'fabrics'],
    carpet: ['카펫', 'carpets'],
    leather: ['가죽', 'leather'],
  },
  metal: { container: [], metal: ['금속', 'metal'] },
  furniture: {
    container: ['가구', 'furniture'],
    seating: ['소파·의자', 'seating'],
    tables: ['테이블·책상', 'tables and desks'],
    lighting: ['조명', 'lighting'],
    otherFurniture: ['침대·소품', 'beds and accessories'],
  },
  references: { container: [], references: ['디자인 레퍼런스', 'design references'] },
  other: { container: [] },
} as const satisfies Record<string, { container: readonly string[]; [kind: string]: readonly string[] }>;

export type FolderGroupId = keyof typeof GROUPS;
type KindsOf<Group> = Group extends unknown ? Exclude<keyof Group, 'container'> : never;
export type FolderKind = KindsOf<(typeof GROUPS)[FolderGroupId]>;

export interface GroupedFolder extends OnlineLibraryFolder {
  /** Null for unknown folders, which are shown with their own name. */
  kind: FolderKind | null;
  count: number;
}

export interface FolderGroup {
  id: FolderGroupId;
  folders: GroupedFolder[];
  count: number;
  folderIds: string[];
}

/** For the image models, which get their instructions in English. Unknown folders keep their own name. */
export function englishFolderName(name: string): string {
  const names: (readonly string[])[] = Object.values(GROUPS).flatMap((group) => Object.values(group));
  const known = names.find((each) => each.includes(name.trim().toLowerCase()));
  return known?.at(-1) ?? name;
}

/** Finds furniture in other folders, too. */
const FURNITURE_TAG = 'furniture';

export function groupFolders(
  folders: readonly OnlineLibraryFolder[],
  counts: OnlineItemCounts['directCountsByFolderId'],
): FolderGroup[] {
  const parents = new Set(folders.map(({ parentId }) => parentId));
  const placed = folders.flatMap((folder) => {
    const count = memberOf(counts, folder.id) ?? 0;
    const place = classify(folder, folders);
    // This folder only contains other folders, which are listed separately.
    if (place.isContainer && count === 0 && parents.has(folder.id)) return [];
    return [{ ...place, folder: { ...folder, kind: place.kind, count } }];
  });
  return (Object.keys(GROUPS) as FolderGroupId[]).flatMap((id) => {
    const inside = placed.filter(({ group }) => group === id).map(({ folder }) => folder);
    if (!inside.length) return [];
    const count = inside.reduce((sum, folder) => sum + folder.count, 0);
    return [{ id, folders: inside, count, folderIds: inside.map((folder) => folder.id) }];
  });
}

/** Folders with an unknown name belong to the group of their parent. */
function classify(
  folder: OnlineLibraryFolder,
  all: readonly OnlineLibraryFolder[],
  depth = 0,
): { group: FolderGroupId; kind: FolderKind | null; isContainer: boolean } {
  const name = folder.name.trim().toLowerCase();
  for (const [group, { container, ...kinds }] of Object.entries(GROUPS) as [
    FolderGroupId,
    Record<string, readonly string[]>,
  ][]) {
    const kind = Object.keys(kinds).find((key) => kinds[key]?.includes(name));
    if (kind) return { group, kind: kind as FolderKind, isContainer: false };
    if (container?.includes(name)) return { group, kind: null, isContainer: true };
  }
  const parent = depth < 8 ? all.find(({ id }) => id === folder.parentId) : undefined;
  return { group: parent ? classify(parent, all, depth + 1).group : 'other', kind: null, isContainer: false };
}

/** Removes furniture from the groups and items, for users who are looking for materials. */
export function withoutFurniture<Item extends { folderId: string | null; tags?: readonly string[] }>(view: {
  groups: readonly FolderGroup[];
  items: readonly Item[];
  totalItemCount: number;
}): { groups: FolderGroup[]; items: Item[]; totalItemCount: number } {
  const isFurniture = ({ id }: FolderGroup) => id === 'furniture';
  const furniture = view.groups.filter(isFurniture);
  const folderIds = new Set(furniture.flatMap((group) => group.folderIds));
  const count = furniture.reduce((sum, group) => sum + group.count, 0);
  return {
    groups: view.groups.filter((group) => !isFurniture(group)),
    items: view.items.filter(({ folderId, tags }) => !folderIds.has(folderId ?? '') && !tags?.includes(FURNITURE_TAG)),
    totalItemCount: Math.max(0, view.totalItemCount - count),
  };
}
