/**
 * Places photos from a phone on a board. Each day has a frame to the right of everything else, with a grid of photos.
 * The ids of frames and cards are derived from the day and the upload, so no photo is added twice.
 */
import { cutText } from '../../records/texts.ts';
import { splitAssetIds } from '../assets/splitAssetIds.ts';
import type { BoardNode, Point, Size } from '../model.ts';

/**
 * `frameGap` is the distance from a new frame to the nodes on its left, `gap` the one between
 * cells. Changing `cell`, `gap`, `padding` or `columns` also changes which cells the cards of
 * existing frames are found to occupy.
 */
export const PHOTO_DROP_LAYOUT = Object.freeze({ cell: 320, gap: 24, padding: 40, columns: 4, frameGap: 160 });
export const PHOTO_FRAME_ID_PREFIX = 'photos-';
export const PHOTO_CARD_ID_PREFIX = 'photo-';

/** Days are in Korean standard time. */
const DATE_OFFSET_MS = 9 * 60 * 60 * 1000;
const DATE_KEY = /^\d{8}$/;
/**
 * A UUID in lower case. Upper case is rejected, so one upload can't get two card ids that differ
 * only in case.
 */
const ITEM_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
const ASSET_ID = /^[0-9a-f]{64}$/;
const PHOTO_TYPES: readonly string[] = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];
/** Used for existing frames without a size. */
const FRAME_SIZE: Size = { width: 400, height: 300 };
const MAX_LABEL_LENGTH = 80;
const MAX_FILE_NAME_LENGTH = 200;

const { cell, gap, padding, columns, frameGap } = PHOTO_DROP_LAYOUT;
/**
 * The distance between the starts of two adjacent cells, 344.
 */
const STEP = cell + gap;

interface PhotoFile {
  assetId: string;
  mimeType: string;
  /** In pixels. */
  width?: number | null;
  height?: number | null;
  fileName?: string;
}

export interface Photo extends PhotoFile {
  itemId: string;
}

export interface WaitingPhoto extends PhotoFile {
  id: string;
  photoDate: string;
}

export interface FrameResize {
  nodeId: string;
  position: Point;
  size: Size;
}

export interface PhotoDropPlan {
  /** The frame, if it is new, followed by the cards in the order of the photos. */
  creates: BoardNode[];
  /**
   * A plan for one day has at most one entry, for a frame that existed before.
   */
  resizes: FrameResize[];
  placedItemIds: string[];
  /** Photos that are already on the board. */
  skippedItemIds: string[];
  /**
   * If this is set, the lists are empty.
   */
  error?: 'photo_date_invalid';
}

/**
 * The time is shifted by the offset and then read as UTC, so the result doesn't depend on the time
 * zone of the computer. An invalid time gives null, where `toISOString` would throw.
 */
export function photoDateKey(time: number): string | null {
  const date = new Date(time + DATE_OFFSET_MS);
  return Number.isNaN(date.getTime()) ? null : date.toISOString().slice(0, 10).replaceAll('-', '');
}

export function isPhotoDateKey(value: unknown): value is string {
  return typeof value === 'string' && DATE_KEY.test(value);
}

/** The label is the same in every language. */
export function photoFrameLabel(dateKey: unknown): string {
  return isPhotoDateKey(dateKey) ? `${dateKey.slice(4, 6)}-${dateKey.slice(6)}` : '';
}

export function photoFrameId(dateKey: unknown): string | null {
  return isPhotoDateKey(dateKey) ? PHOTO_FRAME_ID_PREFIX + dateKey : null;
}

export function isPhotoItemId(value: unknown): value is string {
  return typeof value === 'string' && ITEM_ID.test(value);
}

export function photoCardId(itemId: unknown): string | null {
  return isPhotoItemId(itemId) ? PHOTO_CARD_ID_PREFIX + itemId : null;
}

/**
 * The reverse of `photoCardId`. New cards are reference nodes, but media nodes count too, so their
 * photos aren't added again. If the type or prefix doesn't match, `itemId` is false and the result
 * is null.
 */
export function photoItemIdFromCard({ id, type }: Pick<BoardNode, 'id' | 'type'>): string | null {
  const isCard = (type === 'referenceNode' || type === 'mediaNode') && id.startsWith(PHOTO_CARD_ID_PREFIX);
  const itemId = isCard && id.slice(PHOTO_CARD_ID_PREFIX.length);
  return isPhotoItemId(itemId) ? itemId : null;
}

export function photoItemIdsOnBoard(nodes: readonly BoardNode[]): Set<string> {
  return new Set(nodes.flatMap((node) => photoItemIdFromCard(node) ?? []));
}

/**
 * The longer side fills the cell: 4000 × 3000 becomes 320 × 240. Very narrow images keep a side of
 * at least 1, and a missing or unusable size gives a full square.
 */
export function photoCardSize(width: unknown, height: unknown): Size {
  const [w, h] = [Number(width), Number(height)];
  if (!(w > 0 && h > 0 && Number.isFinite(w) && Number.isFinite(h))) return { width: cell, height: cell };
  const shorter = Math.max(1, Math.round((cell * Math.min(w, h)) / Math.max(w, h)));
  return w >= h ? { width: cell, height: shorter } : { width: shorter, height: cell };
}

/**
 * Photos that fail this check appear in neither `placedItemIds` nor `skippedItemIds`, so a caller
 * can't tell from a plan why they are absent.
 */
export function validPhoto({ itemId, assetId, mimeType }: Photo): boolean {
  return isPhotoItemId(itemId) && ASSET_ID.test(assetId) && PHOTO_TYPES.includes(mimeType);
}

export function buildPhotoCard(photo: Photo, position: Point, dateKey: string): BoardNode {
  const { itemId, assetId, mimeType, width, height } = photo;
  const fileName =
    typeof photo.fileName === 'string' ? cutText(splitAssetIds(photo.fileName), MAX_FILE_NAME_LENGTH) : '';
  // Removes an extension of up to eight characters. A name such as ".jpeg" leaves nothing and gets
  // the fallback label.
  const label = fileName.replace(/\.[^.]{1,8}$/, '') || 'Photo';
  return {
    id: PHOTO_CARD_ID_PREFIX + itemId,
    type: 'referenceNode',
    position,
    style: { ...photoCardSize(width, height) },
    data: { label, ...(fileName && { fileName }), assetId, mimeType, photoDate: dateKey },
  };
}

/**
 * Only computes the changes and leaves `nodes` untouched. The caller has to apply both `creates`
 * and `resizes` before it plans again, or the next plan won't know about the occupied cells.
 */
export function planPhotoDrop({
  nodes,
  dateKey,
  frameLabel,
  photos,
}: {
  nodes: readonly BoardNode[];
  dateKey: string;
  frameLabel: string;
  photos: readonly Photo[];
}): PhotoDropPlan {
  const plan: PhotoDropPlan = { creates: [], resizes: [], placedItemIds: [], skippedItemIds: [] };
  const frameId = photoFrameId(dateKey);
  if (!frameId) return { ...plan, error: 'photo_date_invalid' };
  const onBoard = photoItemIdsOnBoard(nodes);
  // The map keeps the order of first appearance, which becomes the order of the cards. Only the
  // first photo of each group is used below.
  const repeats = Map.groupBy(photos.filter(validPhoto), ({ itemId }) => itemId);
  plan.skippedItemIds = [...repeats.keys()].filter((itemId) => onBoard.has(itemId));
  const fresh = [...repeats].flatMap(([itemId, [first]]) => (first && !onBoard.has(itemId) ? first : []));
  // Returning before the frame is planned avoids an empty frame when there is nothing new.
  if (!fresh.length) return plan;

  const findFrame = (id: string) => nodes.find((node) => node.id === id && isPhotoFrame(node, dateKey));
  // Something else may have the id of the frame.
  const id = findFrame(frameId) || nodes.every((node) => node.id !== frameId) ? frameId : `${frameId}-b`;
  // With the alternative id, this finds the frame that an earlier plan created under it, so later
  // photos join that frame.
  const frame = findFrame(id);
  // A new frame gets its final size at once: five photos need two rows. The size of an existing
  // frame may contain zeros, which are replaced below.
  const size = frame ? nodeSize(frame) : frameSizeFor(Math.ceil(fresh.length / columns));
  const box = {
    ...(frame?.position ?? newFramePosition(nodes)),
    width: size.width || FRAME_SIZE.width,
    height: size.height || FRAME_SIZE.height,
  };
  // The frame goes first in `creates`. The cards get no `parentId`, so their positions are on the
  // board and not relative to the frame.
  if (!frame) {
    plan.creates.push({
      id,
      type: 'frameNode',
      position: { x: box.x, y: box.y },
      style: { width: box.width, height: box.height },
      zIndex: -1,
      data: { label: frameLabel.slice(0, MAX_LABEL_LENGTH), colorIdx: 0, photoDate: dateKey },
    });
  }

  const taken = frame ? occupiedCells(nodes, frame, box) : new Set<number>();
  let index = 0;
  for (const photo of fresh) {
    // `index` only moves forward. If cells 0 and 2 are taken, three photos go to 1, 3 and 4.
    while (taken.has(index)) index += 1;
    taken.add(index);
    const { width, height } = photoCardSize(photo.width, photo.height);
    // The last term centers the card in its cell. A card of 320 × 240 is moved down by 40.
    const position = {
      x: Math.round(box.x + padding + (index % columns) * STEP + (cell - width) / 2),
      y: Math.round(box.y + padding + Math.floor(index / columns) * STEP + (cell - height) / 2),
    };
    plan.creates.push(buildPhotoCard(photo, position, dateKey));
    plan.placedItemIds.push(photo.itemId);
  }

  // `taken` has at least one entry here, because `fresh` isn't empty. It also contains the cells
  // of nodes that were there before, so the frame has to reach the lowest of them too.
  const needed = frameSizeFor(Math.floor(Math.max(...taken) / columns) + 1);
  if (frame && (needed.width > box.width || needed.height > box.height)) {
    // Each side only grows, so a frame that a user has made larger in one direction stays that
    // way.
    const grown = { width: Math.max(box.width, needed.width), height: Math.max(box.height, needed.height) };
    plan.resizes.push({ nodeId: id, position: { x: box.x, y: box.y }, size: grown });
  }
  return plan;
}

/** Places photos of several days, starting with the oldest. Later days take the frames of earlier ones into account. */
export function planPhotoDropByDate(
  nodes: readonly BoardNode[],
  waiting: readonly WaitingPhoto[],
): { creates: BoardNode[]; resizes: FrameResize[]; placedIds: string[] } {
  // Only the id and the day are checked here. `planPhotoDrop` checks the asset and the image type.
  const valid = waiting.filter(({ id, photoDate }) => isPhotoItemId(id) && isPhotoDateKey(photoDate));
  // Keys of eight digits sort by date when compared as text. They are unique after grouping, so
  // the comparison needs no result for equal keys.
  const days = [...Map.groupBy(valid, ({ photoDate }) => photoDate)].sort(([a], [b]) => (a < b ? -1 : 1));
  const total = { creates: [] as BoardNode[], resizes: [] as FrameResize[], placedIds: [] as string[] };
  let board = nodes;
  for (const [dateKey, photosOfDay] of days) {
    const photos = photosOfDay.map(({ id, photoDate: _, ...photo }) => ({ ...photo, itemId: id }));
    const plan = planPhotoDrop({ nodes: board, dateKey, frameLabel: photoFrameLabel(dateKey), photos });
    total.creates.push(...plan.creates);
    total.resizes.push(...plan.resizes);
    total.placedIds.push(...plan.placedItemIds);
    const sizes = new Map(plan.resizes.map(({ nodeId, size }) => [nodeId, size]));
    // The enlarged size has to be in the copy before the next day is planned. Otherwise a new
    // frame could be placed over the one that has just grown.
    const resized = board.map((node) => {
      const size = sizes.get(node.id);
      return size ? { ...node, style: { ...node.style, ...size } } : node;
    });
    board = [...resized, ...plan.creates];
  }
  return total;
}

/** Recognizes the frame by its date, not by its label, because users can rename frames. */
function isPhotoFrame({ type, data, position }: BoardNode, dateKey: string): boolean {
  return type === 'frameNode' && data.photoDate === dateKey && isPlaced(position);
}

function newFramePosition(nodes: readonly BoardNode[]): Point {
  // Nodes with a parent are left out because their positions are relative to it. A position that
  // isn't finite could turn the result into NaN.
  const placed = nodes.filter(({ parentId, position }) => !parentId && isPlaced(position));
  if (!placed.length) return { x: 0, y: 0 };
  const right = placed.reduce((most, node) => Math.max(most, node.position.x + nodeSize(node).width), -Infinity);
  const top = placed.reduce((least, { position }) => Math.min(least, position.y), Infinity);
  return { x: Math.round(right + frameGap), y: Math.round(top) };
}

/**
 * Counts the padding on both sides and one gap fewer than cells. One row is 400 high, two are 744.
 */
function frameSizeFor(rows: number): Size {
  const length = (count: number) => 2 * padding + count * cell + (count - 1) * gap;
  return { width: length(columns), height: length(rows) };
}

/** Any node occupies the cell of its top left corner, even if it isn't a photo. */
function occupiedCells(nodes: readonly BoardNode[], frame: BoardNode, box: Point & Size): Set<number> {
  const inside = nodes.filter(({ id, parentId, position: { x, y } }) => {
    // The right and bottom edges are outside, so a node that starts exactly there takes no cell.
    const isIn = x >= box.x && x < box.x + box.width && y >= box.y && y < box.y + box.height;
    return id !== frame.id && !parentId && isIn;
  });
  // Corners within the padding count as the first cell. Centering moves a card by at most half a
  // cell, so its corner stays in its own cell.
  const cellAt = (distance: number) => Math.max(0, Math.floor((distance - padding) / STEP));
  const cells = inside.map(({ position: { x, y } }) => {
    // In a frame wider than the grid, nodes beyond the last column count towards that column.
    // Without the limit, their index would run into the next row.
    return cellAt(y - box.y) * columns + Math.min(columns - 1, cellAt(x - box.x));
  });
  return new Set(cells);
}

function nodeSize(node: BoardNode): Size {
  const measured = node.measured as { width?: unknown; height?: unknown } | undefined;
  const side = (name: 'width' | 'height') => {
    // The first source that isn't null or undefined decides, even if it is no number. Text such as
    // "100px" gives 0, and the measured size isn't tried.
    const value = Number(node.style?.[name] ?? node[name] ?? measured?.[name]);
    return Number.isFinite(value) ? value : 0;
  };
  return { width: side('width'), height: side('height') };
}

function isPlaced({ x, y }: Point): boolean {
  return Number.isFinite(x) && Number.isFinite(y);
}
