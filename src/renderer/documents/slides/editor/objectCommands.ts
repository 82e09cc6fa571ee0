/** Commands for all kinds of objects: copy, order, group, lock and move. */
import { FabricImage, type FabricObject, FabricText, Group, Point, type XY } from 'fabric';
import type { PendingInsert } from '../../../../shared/async/cancelableInserts.ts';
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { contains, unionOf } from '../../../../shared/board/geometry/rects.ts';
import { collectNestedOverlayMediaIds } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import type { DrawingOverlayMediaEntry } from '../../../../shared/drawing/overlayMedia.ts';
import { isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { isLocked } from '../canvas/controls.ts';
import { renewIds, withLabels } from '../canvas/shapeLabels.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import { createStoredObjects, type MediaAddress } from '../canvas/storedObjects.ts';
import { boxOf, moved, shiftOntoPage } from '../objects/geometry.ts';
import { isDimension, keepDimensions, keepLegendRows } from '../objects/measures.ts';
import { newReviewMark, nextReviewNumber } from '../objects/reviewMarks.ts';
import { type CopiedObjects, moveCopied, setCopiedObjects } from './clipboard.ts';
import { selectAdded } from './selectAdded.ts';
import { canBeGrouped, redrawReview } from './selectionRecord.ts';

export type StackDirection = 'front' | 'forward' | 'backward' | 'back';

export interface CommandPorts {
  mediaAddress: MediaAddress;
  /** Returns an image of the open document, or null if it can't be loaded. */
  readMedia: (mediaId: string) => Promise<Blob | null>;
  /** Copies an image to the open document. Returns its new id. */
  adoptMedia: (source: CopySource, mediaId: string) => Promise<DrawingOverlayMediaEntry['id']>;
  /** The open document. */
  source: CopySource;
  numberBase: () => number;
  author: () => string;
  onFailure: (error: unknown) => void;
  /** Called if the user groups a selection with objects that can't be part of groups. */
  onUngroupable?: (() => void) | undefined;
}

type CopySource = Omit<CopiedObjects, 'objects' | 'pageSize'>;

const PASTE_OFFSET = 24;
/** Keeps texts sharp in copied images. */
const COPY_SCALE = 2;

export function createObjectCommands(surface: SlideCanvas, ports: CommandPorts) {
  const { canvas, select, commit } = surface;
  const selectedWithLabels = () => withLabels(surface.selected(), surface.ownObjects());
  /** The selected objects that are not locked, with their labels and shapes. A locked shape keeps its label, too. */
  const free = () => {
    const shapes = surface.selected().filter((object) => !isLocked(object));
    return withLabels(shapes, surface.ownObjects()).filter((object) => !isLocked(object));
  };
  /** Copies load their images first. Two at once would get the same place, and their review marks the same number. */
  const copies = createKeyedQueue();

  function copyOf(objects: readonly LooseRecord[]): CopiedObjects {
    const images = new Map([...collectNestedOverlayMediaIds({ objects })].map((id) => [id, ports.readMedia(id)]));
    const { width = 0, height = 0 } = surface.page() ?? {};
    return { ...ports.source, objects, images, pageSize: { width, height } };
  }

  const storedSelection = () => storedObjectsOf(selectedWithLabels());

  function storedObjectsOf(objects: readonly FabricObject[]): LooseRecord[] {
    const ids = new Set<unknown>(objects.map(({ id }) => id));
    return surface.storedObjects().filter(({ id }) => ids.has(id));
  }

  /**
   * Returns an image of the selection for boards and other programs, or null if it only has texts. A single image has its
   * original size.
   */
  function selectionImage(): Promise<Blob> | null {
    const selection = canvas.getActiveObject();
    const objects = selectedWithLabels();
    if (!selection || objects.every((object) => object instanceof FabricText)) return null;
    const isImage = selection instanceof FabricImage;
    const multiplier = isImage ? 1 / Math.max(Math.abs(selection.scaleX), Math.abs(selection.scaleY)) : COPY_SCALE;
    const hasLabels = objects.length > surface.selected().length;
    const drawn = hasLabels ? drawTogether(objects) : selection.toCanvasElement({ multiplier, withoutShadow: true });
    return new Promise((resolve, reject) => {
      drawn.toBlob((png) => (png ? resolve(png) : reject(new Error('The browser has no memory for an image.'))));
    });
  }

  /** The texts of shapes are copied with them, but are usually not selected. */
  function drawTogether(objects: readonly FabricObject[]): HTMLCanvasElement {
    const { x, y, width, height } = unionOf(objects.map(boxOf)) ?? { x: 0, y: 0, width: 1, height: 1 };
    const { zoom, panX, panY } = surface.view.get();
    const drawn = new Set<unknown>(objects);
    return canvas.toCanvasElement(COPY_SCALE / zoom, {
      left: x * zoom + panX,
      top: y * zoom + panY,
      width: width * zoom,
      height: height * zoom,
      filter: (object) => drawn.has(object),
    });
  }

  function remove(): void {
    const objects = free();
    if (objects.length === 0) return;
    canvas.discardActiveObject();
    canvas.remove(...objects);
    commit();
  }

  /** Returns the new objects, or none if the user has canceled the insert. */
  async function place(
    { objects, pageSize, ...source }: CopiedObjects,
    { startedAt, apply }: PendingInsert,
  ): Promise<FabricObject[]> {
    const records: LooseRecord[] = [];
    let number = nextReviewNumber(surface.ownObjects(), ports.numberBase());
    let failure: unknown;
    for (const object of objects) {
      const isHere = source.documentId === ports.source.documentId;
      // A missing image must not keep out the other objects.
      const adopted = isHere
        ? object
        : await adoptPictures(object, source).catch((error: unknown) => {
            failure = error;
            return null;
          });
      if (!adopted) continue;
      const review = isRecord(object.sornReview) && { ...object.sornReview, ...idAndNumber(number++) };
      records.push({ ...adopted, ...(review && { sornReview: review }), sornLocked: false });
    }
    if (failure) ports.onFailure(failure);
    if (records.length === 0) return [];
    const created = await createStoredObjects(records, ports.mediaAddress);
    let ids: ReadonlySet<unknown> = new Set();
    const placed = () => surface.ownObjects().filter(({ id }) => ids.has(id));
    apply(() => {
      renewIds(created, surface.ownObjects());
      ids = new Set(created.map(({ id }) => id));
      if (pageSize) shrinkToPage(created, pageSize);
      moveOntoPage(created);
      moveBesideCopies(surface, created);
      // Earlier versions of the program copied dimensions without their scale.
      const isUnscaled = created.some((object) => isDimension(object) && object.sornMeasure?.mmPerPx === undefined);
      if (surface.page()?.isMaster || isUnscaled) keepDimensions(created);
      surface.add(...created);
      keepLegendRows(created, surface.ownObjects());
      // The number is drawn on the mark, so the copy still shows that of the original.
      for (const object of created) if (object.sornReview) redrawReview(surface, object, object.sornReview);
      selectAdded(surface, placed());
      surface.commitArrived(placed(), startedAt);
    });
    return placed();
  }

  /**
   * Scales objects from slides with another page size together if they are larger than this page. Otherwise, a plan would
   * be cut off.
   */
  function shrinkToPage(objects: FabricObject[], { width, height }: { width: number; height: number }): void {
    const page = surface.page();
    const box = unionOf(objects.map(boxOf));
    if (!page || !box || (page.width === width && page.height === height)) return;
    const scale = Math.min(1, page.width / box.width, page.height / box.height);
    if (scale === 1) return;
    const group = new Group(objects);
    group.scale(scale);
    group.setPositionByOrigin(new Point(page.width / 2, page.height / 2), 'center', 'center');
    group.removeAll();
  }

  /** Objects from slides with larger pages could end up beside the page, where nobody would find them. */
  function moveOntoPage(objects: readonly FabricObject[]): void {
    const page = surface.page();
    const box = unionOf(objects.map(boxOf));
    if (!page || !box) return;
    const isOutside = (middle: number, room: number) => middle < 0 || middle > room;
    const shift = shiftOntoPage(box, page);
    const x = isOutside(box.x + box.width / 2, page.width) ? shift.x : 0;
    const y = isOutside(box.y + box.height / 2, page.height) ? shift.y : 0;
    for (const object of objects) {
      object.set({ left: object.left + x, top: object.top + y });
      object.setCoords();
    }
  }

  const idAndNumber = (number: number) => ({ id: newReviewMark(number, '').id, number });

  /** Each document has its own images, so images from another document are copied. */
  async function adoptPictures(object: LooseRecord, source: CopySource): Promise<LooseRecord> {
    const mediaId = object.sornDrawingMediaId;
    const members = Array.isArray(object.objects)
      ? { objects: await Promise.all(object.objects.map((member) => adoptPictures(recordOf(member), source))) }
      : {};
    if (typeof mediaId !== 'string') return { ...object, ...members };
    return { ...object, sornDrawingMediaId: await ports.adoptMedia(source, mediaId) };
  }

  return {
    remove,
    copy(): void {
      const objects = storedSelection();
      if (objects.length) setCopiedObjects(copyOf(objects), selectionImage());
    },
    cut(): void {
      const objects = storedSelection();
      if (!objects.length) return;
      setCopiedObjects(copyOf(objects), selectionImage());
      remove();
    },
    paste: (copied: CopiedObjects, insert: PendingInsert): Promise<void> =>
      copies.run('', async () => {
        try {
          const placed = await place(copied, insert);
          if (placed.length === copied.objects.length) moveCopied(copied, copyOf(storedObjectsOf(placed)));
        } catch (error) {
          ports.onFailure(error);
        }
      }),
    duplicate: (insert: PendingInsert): Promise<void> =>
      copies.run('', async () => void (await place({ ...ports.source, objects: storedSelection() }, insert))),
    selectAll: () => select(surface.ownObjects().filter((object) => !isLocked(object))),
    order(direction: StackDirection): void {
      const own = surface.ownObjects();
      const objects = selectedWithLabels();
      const lowest = canvas.getObjects().findIndex(({ sornRole }) => sornRole === 'background') + 1;
      const highest = lowest + own.length - 1;
      const moves: Record<StackDirection, (object: FabricObject, index: number) => number> = {
        front: () => highest,
        back: (_object, index) => lowest + index,
        // Objects that are already at the top or bottom keep their order.
        forward: (object, index) => Math.min(highest - index, canvas.getObjects().indexOf(object) + 1),
        backward: (object, index) => Math.max(lowest + index, canvas.getObjects().indexOf(object) - 1),
      };
      const inOrder = own.filter((object) => objects.includes(object));
      if (direction === 'forward') inOrder.reverse();
      for (const [index, object] of inOrder.entries()) canvas.moveObjectTo(object, moves[direction](object, index));
      commit();
    },
    setLocked(locked: boolean): void {
      const objects = surface.selected();
      const changed = selectedWithLabels();
      for (const object of changed) object.set({ sornLocked: locked });
      canvas.discardActiveObject();
      // Applies the new locks to the handles.
      for (const object of changed) surface.refresh(object);
      if (objects.length === 1 || !locked) select(objects);
      commit();
    },
    group(): void {
      const chosen = free();
      const objects = surface.ownObjects().filter((object) => chosen.includes(object));
      const [top] = objects.slice(-1);
      if (!top || objects.length < 2) return;
      // Without them, a moved group would leave its dimensions and tables over the wrong rooms.
      if (!objects.every(canBeGrouped)) {
        ports.onUngroupable?.();
        return;
      }
      // Above all other objects, the group would cover the comments and stamps on it, which can't be grouped.
      const place = canvas.getObjects().indexOf(top) - (objects.length - 1);
      // The group would also cover the dimensions between its members, for example those on a plan.
      const [bottom = top] = objects;
      const between = canvas.getObjects().slice(canvas.getObjects().indexOf(bottom), canvas.getObjects().indexOf(top));
      const covered = between.filter((object) => !canBeGrouped(object));
      canvas.discardActiveObject();
      canvas.remove(...objects);
      const group = new Group(objects, { sornTool: 'object-group' });
      surface.add(group);
      canvas.moveObjectTo(group, place);
      for (const object of covered) canvas.moveObjectTo(object, place);
      select([group]);
      commit();
    },
    ungroup(): void {
      const [group] = free();
      if (!(group instanceof Group) || group.sornTool !== 'object-group') return;
      const place = canvas.getObjects().indexOf(group);
      canvas.discardActiveObject();
      canvas.remove(group);
      const parts = group.removeAll();
      // In earlier versions of the program, the copies of a group contained objects with the same ids.
      renewIds(parts, surface.ownObjects());
      surface.add(...parts);
      for (const [index, part] of parts.entries()) canvas.moveObjectTo(part, place + index);
      select(parts);
      commit();
    },
    nudge(x: number, y: number): void {
      const active = canvas.getActiveObject();
      if (!active || free().length === 0) return;
      const selected = surface.selected();
      for (const object of [active, ...free().filter((other) => !selected.includes(other))]) {
        object.set({ left: object.left + x, top: object.top + y });
        object.setCoords();
      }
      // Each repetition of a held key would otherwise be an undo step, and push out all earlier ones.
      commit(['nudge', ...surface.selected().map(({ id }) => id)].join(' '));
    },
  };
}

/** To the lower right. Near an edge of the page, copies are moved in another direction. */
const COPY_DIRECTIONS: readonly XY[] = [
  { x: 1, y: 1 },
  { x: -1, y: 1 },
  { x: 1, y: -1 },
  { x: -1, y: -1 },
];

/** Copies keep their place, such as a logo on several pages, unless they would cover the same objects. */
export function moveBesideCopies(
  surface: Pick<SlideCanvas, 'ownObjects' | 'markScale' | 'page'>,
  objects: readonly FabricObject[],
): void {
  const [first] = objects;
  const { width = 0, height = 0 } = surface.page() ?? {};
  for (const object of objects) object.setCoords();
  const box = unionOf(objects.map(boxOf));
  if (!first || !box) return;
  const placeOf = (object: FabricObject, by: XY = { x: 0, y: 0 }) => {
    const { x, y } = object.getCenterPoint();
    return [object.type, object.sornDrawingMediaId, Math.round(x + by.x), Math.round(y + by.y)].join();
  };
  const taken = new Set(surface.ownObjects().map((object) => placeOf(object)));
  const step = PASTE_OFFSET * surface.markScale();
  const shifts = COPY_DIRECTIONS.map(({ x, y }) => {
    const shift = { x: 0, y: 0 };
    while (taken.has(placeOf(first, shift))) {
      shift.x += x * step;
      shift.y += y * step;
    }
    return shift;
  });
  const isOnPage = (by: XY) => contains({ x: 0, y: 0, width, height }, moved(box, by));
  const { x, y } = shifts.find(isOnPage) ?? shifts[0] ?? { x: 0, y: 0 };
  for (const object of objects) {
    object.set({ left: object.left + x, top: object.top + y });
    object.setCoords();
  }
}
