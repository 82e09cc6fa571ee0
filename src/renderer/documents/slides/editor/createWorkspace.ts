/** Connects the open document with the canvas: shows its pages there, and saves what the user draws. */
import { type FabricObject, FabricText, type Textbox, type XY } from 'fabric';
import { createCancelableInserts, type PendingInsert } from '../../../../shared/async/cancelableInserts.ts';
import { isSameValue } from '../../../../shared/board/content/plainValues.ts';
import { expandRect, type Rect, unionOf } from '../../../../shared/board/geometry/rects.ts';
import type { TableModel } from '../../../../shared/board/table/tableModel.ts';
import { tablePart } from '../../../../shared/board/table/tableTransfer.ts';
import type { PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import { createSourceImageDescriptor } from '../../../../shared/drawing/drawingImageObject.ts';
import { createPageCoordinateFrame } from '../../../../shared/drawing/pageSetup.ts';
import type { DrawingPageMeasure } from '../../../../shared/drawing/pageView.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, parsedJson } from '../../../../shared/records/looseValues.ts';
import { clampNumber } from '../../../../shared/records/numbers.ts';
import type { CopiedFromBoard } from '../../../project/pictures/copiedFromBoard.ts';
import { withStableAppearance } from '../../../project/pictures/prepareImage.ts';
import { loadSlideFonts } from '../canvas/fonts.ts';
import { newObjectId } from '../canvas/markupObject.ts';
import { composePageOverlay, overlayOf, pageTextsOf, unboundText, unlockedOverlay } from '../canvas/overlay.ts';
import type { PlanLine } from '../canvas/planScale.ts';
import { createSlideCanvas } from '../canvas/slideCanvas.ts';
import { createStoredObjects } from '../canvas/storedObjects.ts';
import { boxOf, keepOnPage, moved, picturePlaces, shiftBesideOthers, shiftOntoPage } from '../objects/geometry.ts';
import type { MeasureTexts } from '../objects/measures.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import { createDocumentMedia } from '../session/media.ts';
import type { SlideSession } from '../session/slideSession.ts';
import type { PageContent } from '../session/slideState.ts';
import { createThumbnails } from '../session/thumbnails.ts';
import { createPastedTable, createText, TEXT_WIDTH } from '../tools/drawingTools.ts';
import {
  type BoardContent,
  boardContentOf,
  boardParts,
  boardScaleOn,
  isTooSmallText,
  textCopiedAlone,
  textWithoutCards,
} from './boardObjects.ts';
import { type CopiedObjects, setCopiedCells } from './clipboard.ts';
import { createEditor, type EditorPorts } from './createEditor.ts';
import { leaveTextField } from './leaveTextField.ts';
import { type CommandPorts, createObjectCommands, moveBesideCopies } from './objectCommands.ts';
import { createPageMoves } from './pageMoves.ts';
import { createPageTrash } from './pageTrash.ts';
import { selectAdded } from './selectAdded.ts';
import { createWaitingInput } from './waitingInput.ts';

const PREVIEW_WIDTH = 512;
/** Around a text or table that is higher than the page, as a part of the page's size. */
const LONG_MARGIN = 0.1;
/** Between a new text and the texts and tables above it. */
const TEXT_DISTANCE = 12;
const PICTURES = 'image/png,image/jpeg,image/webp';
const NO_SCALE: DrawingPageMeasure = { mmPerPx: null, unit: 'mm', calibratedAt: null };

export interface WorkspacePorts extends Pick<EditorPorts, 'stampLabel' | 'author' | 'onMeasureProblem'> {
  words: () => MeasureTexts;
  choosePictures: (accept: string) => Promise<File[]>;
  /** Handles pasted files like dropped ones. */
  takeFiles?: (files: readonly File[]) => void;
  onFailure: (error: unknown) => void;
  onUngroupable?: CommandPorts['onUngroupable'];
}

interface InsertOptions {
  /** The objects that were pasted together with it. They move up if there is not enough room below them. */
  above?: readonly FabricObject[];
  undoKey?: string;
}

/** Objects, or a function that loads an image. It gets the number of objects that were added before. */
type PagePart = readonly FabricObject[] | ((position: number) => Promise<FabricObject[]>);

export type Workspace = ReturnType<typeof createWorkspace>;

export function createWorkspace(element: HTMLCanvasElement, session: SlideSession, ports: WorkspacePorts) {
  const media = createDocumentMedia(session, {
    onArrival() {
      void surface.drawArrived().then(session.renewPreview);
      thumbnails.drawIncomplete();
    },
  });
  const thumbnails = createThumbnails(session, media);
  const pageTrash = createPageTrash(session);
  const surface = createSlideCanvas(element, {
    mediaAddress: media.address,
    onChange: session.changed,
    onBackground: session.changeBackground,
    onSelection: () => editor.refresh(),
    onView: () => editor.followView(),
  });
  const pageMoves = createPageMoves(session, surface.latestStep);
  /** True if the canvas will be filled with the same objects, for example because its page was renamed or moved. */
  let keepsHistory = false;
  /** The stored objects that the canvas was last filled with. */
  let shownOverlay: unknown;
  session.store.subscribe(({ canvasVersion, document, isMasterOpen }, before) => {
    if (canvasVersion === before.canvasVersion) return;
    // The canvas is about to be filled again, and undo then applies to the new page.
    const isFilled = surface.page()?.key === before.canvasVersion;
    const losesSteps = isFilled && surface.canUndo();
    const isSamePage = document?.activePageId === before.document?.activePageId;
    // The steps contain places and a scale for the previous size. An empty page would still look unchanged.
    const isResized = before.document !== null && !isSameValue(document?.pageSetup, before.document.pageSetup);
    if (!isSamePage || isMasterOpen !== before.isMasterOpen) editor.dropDrawing();
    const { overlayJson = null } = (isMasterOpen ? document?.masterPage : document?.page) ?? {};
    keepsHistory =
      (isFilled || keepsHistory) &&
      isSamePage &&
      isMasterOpen === before.isMasterOpen &&
      !isResized &&
      !pageTrash.isChanging() &&
      isOnCanvas(overlayJson);
    // Undo must restore a page that was deleted after the last changes of the others.
    if (pageTrash.isChanging()) surface.forgetHistories();
    if (!keepsHistory) pageMoves.forget();
    if (losesSteps || (isSamePage && !pageTrash.isChanging())) pageTrash.forgetUndo();
  });
  const numberBase = () => {
    const { document } = session.store.getState();
    return document?.pages.find(({ id }) => id === document.activePageId)?.reviewMaxNumber ?? 0;
  };
  /**
   * Inserts and undo steps that still load their images. If another page was shown before they end, their objects would
   * be lost.
   */
  const inserts = new Set<Promise<unknown>>();
  function trackInsert<Result>(insert: Promise<Result>): Promise<Result> {
    const ended: Promise<unknown> = insert.catch(() => {}).then(() => inserts.delete(ended));
    inserts.add(ended);
    return insert;
  }
  const cancelable = createCancelableInserts(surface.latestStep);

  const editor = createEditor(surface, {
    ...ports,
    numberBase,
    // Meanwhile, a colleague may have started to edit.
    choosePicture: () =>
      void ports
        .choosePictures(PICTURES)
        .then((files) => waitingInput.run(() => void (surface.page()?.isReadOnly || insertPictures(files)))),
  });
  const commands = createObjectCommands(surface, {
    mediaAddress: media.address,
    numberBase,
    author: ports.author,
    onFailure: ports.onFailure,
    onUngroupable: ports.onUngroupable,
    source: { documentSpace: session.documentSpace, documentId: session.id },
    readMedia: media.read,
    async adoptMedia({ documentSpace, documentId: id, images }, mediaId) {
      const copied = await images?.get(mediaId);
      const readAgain = () => callDrawings('drawing-document:read-overlay-media', { documentSpace, id, mediaId });
      const buffer = copied ? await copied.arrayBuffer() : (await readAgain().catch(refuseMissingImage)).buffer;
      return (await session.importPicture(new Uint8Array(buffer))).id;
    },
  });

  const waitingInput = createWaitingInput(session, surface);

  session.connect({
    canvasVersion: () => surface.page()?.key ?? null,
    settle({ isLeaving }) {
      leaveTextField();
      if (isLeaving) editor.keepDrawing();
      surface.endTextEditing();
    },
    waitForInserts: () => Promise.all(inserts),
    content,
    savedOverlay,
    // Without this, the card of the slides would show gray boxes until the next edit if the user leaves too early.
    preview: () => (media.isDownloading() && lacksImages() ? null : surface.preview(PREVIEW_WIDTH)),
  });

  const lacksImages = () => surface.canvas.getObjects().some(({ sornKept }) => sornKept);

  /** Returns whether the canvas already shows these stored objects. */
  function isOnCanvas(overlayJson: unknown): boolean {
    // Those of an imported page lack fields that the canvas adds, and that are saved with the first edit.
    const isUnedited = !surface.canUndo() && !surface.canRedo();
    return isSameValue(isUnedited ? shownOverlay : parsedJson(JSON.stringify(content().overlayJson)), overlayJson);
  }

  function savedOverlay(): unknown {
    const { document, isMasterOpen } = session.store.getState();
    const { overlayJson } = (isMasterOpen ? document?.masterPage : document?.page) ?? {};
    return isSameValue(shownOverlay, overlayJson) ? overlayWith(surface.shownObjects()) : overlayJson;
  }

  function overlayWith(objects: readonly LooseRecord[]): LooseRecord {
    const { document, isMasterOpen } = session.store.getState();
    return overlayOf(
      isMasterOpen ? objects.map(unboundText) : objects,
      document?.pageSetup,
      (isMasterOpen ? document?.masterPage : document?.page)?.overlayJson,
    );
  }

  function content(): PageContent {
    const page = surface.page();
    return {
      overlayJson: overlayWith(surface.storedObjects()),
      measure: page?.measure ?? NO_SCALE,
      viewport: surface.view.get(),
    };
  }

  async function showPage(): Promise<void> {
    const { document, isMasterOpen, access, canvasVersion } = session.store.getState();
    if (!document) return;
    await loadSlideFonts();
    const { page, masterPage, pageSetup } = document;
    const frame = createPageCoordinateFrame(pageSetup);
    const texts = pageTextsOf(document, page);
    const size = `${pageSetup.width} ${pageSetup.height}`;
    const { own, master } = isMasterOpen
      ? { own: unlockedOverlay(masterPage.overlayJson, frame, texts), master: [] }
      : composePageOverlay({ ...page, texts }, masterPage.overlayJson, frame);
    await surface.show({
      width: pageSetup.width,
      height: pageSetup.height,
      own,
      master,
      viewKey: `${page.id} ${size}`,
      background: isMasterOpen ? { preset: 'none', color: '#FFFFFF', patternScale: 1 } : backgroundOf(document),
      measure: isMasterOpen ? NO_SCALE : page.measure,
      isReadOnly: access !== 'editing',
      isMaster: isMasterOpen,
      key: canvasVersion,
      keepsHistory,
      historyKey: `${isMasterOpen ? 'master' : page.id} ${size}`,
    });
    // Otherwise, a newer version was opened while the images of this one were loading.
    if (surface.page()?.key === canvasVersion) shownOverlay = (isMasterOpen ? masterPage : page).overlayJson;
    editor.followAccess();
    waitingInput.continue();
  }

  /** Returns the center of the visible area, but never a place outside of the page. New objects are placed there. */
  function middleOfView(): XY {
    const { x, y } = surface.canvas.getVpCenter();
    const { width, height } = surface.page() ?? { width: 0, height: 0 };
    return { x: clampNumber(x, 0, width), y: clampNumber(y, 0, height) };
  }

  /** Returns how far a new object has to move to be on the page, and not on top of texts and tables if there is room. */
  function freePlace(box: Rect, margin = 0): XY {
    const page = surface.page() ?? { width: 0, height: 0 };
    const shift = shiftOntoPage(box, page, margin);
    const others = surface.ownObjects().filter((object) => object.sornTable || object instanceof FabricText);
    const boxes = others.map((object) => expandRect(boxOf(object), TEXT_DISTANCE * surface.markScale()));
    return { x: shift.x, y: shift.y + shiftBesideOthers(moved(box, shift), boxes, page) };
  }

  function newText(text: string, room: number, middle: XY = { x: 0, y: 0 }) {
    const width = TEXT_WIDTH * surface.markScale();
    return fittedText(createText(text, { left: 0, top: 0, width }, editor.store.getState().style), room, middle);
  }

  /** A text that is higher than `room`, or wider than the page, gets the width of the page. */
  function fittedText(text: Textbox, room: number, { x, y }: XY): Textbox {
    const page = surface.page();
    if (page && (text.height > room || text.width > page.width))
      text.set({ width: page.width * (1 - 2 * LONG_MARGIN) });
    text.set({ left: x - text.width / 2, top: y - text.height / 2 });
    return text;
  }

  /** Returns the height that is left on the page for an object below these. */
  function roomBelow(above: readonly FabricObject[] = []): number {
    return (surface.page()?.height ?? 0) - (unionOf(above.map(boxOf))?.height ?? 0);
  }

  /**
   * Adds a text or table, and moves it onto the page if necessary. Those that are pasted together have the same `undoKey`,
   * so that one undo removes them all.
   */
  function insert(object: FabricObject, { above = [], undoKey = '' }: InsertOptions): FabricObject {
    const page = surface.page() ?? { width: 0, height: 0 };
    object.setCoords();
    const { x, y, width, height } = boxOf(object);
    const upper = unionOf(above.map(boxOf));
    const isLong = height > roomBelow(above);
    if (upper) {
      const end = upper.y + upper.height;
      const lift = clampNumber(end + height - page.height, 0, Math.max(0, upper.y));
      surface.withoutMultipleSelection(() => {
        for (const other of above) {
          other.top -= lift;
          other.setCoords();
        }
      });
      const left = upper.x + (upper.width - width) / 2;
      object.left += left + shiftOntoPage({ x: left, y, width, height }, page).x - x;
      object.top += end - lift - y;
    } else {
      const shift = freePlace({ x, y, width, height });
      object.left += shift.x;
      object.top += isLong ? page.height * LONG_MARGIN - y : shift.y;
      moveBesideCopies(surface, [object]);
      if (!isLong) keepOnPage(object, page);
    }
    object.setCoords();
    surface.add(object);
    selectAdded(surface, [...above, object]);
    // Adding a long text can take seconds.
    surface.commit(undoKey, Infinity);
    return object;
  }

  const insertText = (text: string, options: InsertOptions = {}) =>
    insert(newText(text, roomBelow(options.above), middleOfView()), options);

  function insertTable(table: TableModel, options: InsertOptions = {}): FabricObject {
    const room = { width: surface.page()?.width ?? 0, height: roomBelow(options.above) };
    const object = createPastedTable(table, { room, scale: surface.markScale() });
    const { x: left, y: top } = middleOfView();
    object.set({ left, top });
    return insert(object, options);
  }

  /**
   * `dropPoint` is the place where the files were dropped. Several images are placed side by side, and undone in one step.
   * They leave room for `textBelow`, which is inserted after them with the same `undoKey`. Resolves with the new objects, or
   * null if the user has canceled the insert.
   */
  const insertPictures = (
    files: readonly File[] | Promise<readonly File[]>,
    dropPoint?: XY,
    { textBelow = '', undoKey = '' } = {},
  ) => {
    const options = { middle: dropPoint ?? middleOfView(), isDropped: dropPoint !== undefined, textBelow, undoKey };
    return trackInsert(
      cancelable.run(async (insert) => {
        const place = (read: readonly File[]) => placePictures(read, options, insert);
        const added = await Promise.resolve(files).then(place, ports.onFailure);
        return insert.signal.aborted ? null : (added ?? []);
      }),
    );
  };

  /**
   * Keeps the arrangement of the items, and makes them smaller if they don't fit on the page. If texts without other items
   * would become too small to read, they are placed below each other instead.
   */
  function insertFromBoard(copied: Omit<CopiedFromBoard, 'readHtml'>): void {
    const content = boardContentOf(copied);
    if (!content) return;
    const look = { markScale: surface.markScale(), style: editor.store.getState().style };
    const text = textCopiedAlone(content, look);
    // A single image or text gets the size of other new ones. A long text would become too small to read.
    if (text) insert(fittedText(text, roomBelow(), middleOfView()), {});
    else if (copied.hasImages && content.items.length + content.strokes.length === 1) {
      void insertPictures(copied.readImages());
    } else if (isTooSmallText(content, boardScaleOn(pageSize(), content.bounds).scale, look.markScale)) {
      insertText(textWithoutCards(copied));
    } else void trackInsert(cancelable.run((pending) => placeFromBoard(copied, content, pending)));
  }

  const pageSize = () => surface.page() ?? { width: 1, height: 1 };

  async function placeFromBoard(
    { readImagesById }: Pick<CopiedFromBoard, 'readImagesById'>,
    content: BoardContent,
    pending: PendingInsert,
  ): Promise<void> {
    const images = await readImagesById().catch((error: unknown): ReadonlyMap<string, File> => {
      ports.onFailure(error);
      return new Map();
    });
    const page = pageSize();
    const { scale, margin } = boardScaleOn(page, content.bounds);
    const [width, height] = [content.bounds.width * scale, content.bounds.height * scale];
    const middle = middleOfView();
    const area = { x: middle.x - width / 2, y: middle.y - height / 2, width, height };
    const start = moved(area, freePlace(area, margin));
    const parts = boardParts(content, { start, scale, page, style: editor.store.getState().style });
    const loading = parts.map(({ id, box, objects }): PagePart => {
      const image = images.get(id);
      return image ? () => loadPicture(image, () => box) : objects;
    });
    await placeTogether(loading, '', pending);
  }

  /** As on boards, selected cells are copied without their table. Returns false if none are selected. */
  function copyCells(): boolean {
    const { cells } = editor.store.getState();
    const table = surface.selected()[0]?.sornTable;
    if (!cells || !table) return false;
    setCopiedCells(tablePart(table, cells));
    return true;
  }

  let waitingImages = 0;

  function placePictures(
    files: readonly File[],
    { middle, isDropped, textBelow, undoKey }: { middle: XY; isDropped: boolean; textBelow: string; undoKey: string },
    insert: PendingInsert,
  ): Promise<FabricObject[]> {
    const textHeight = textBelow ? newText(textBelow, roomBelow() / 2).height : 0;
    const placeOf = (position: number) => {
      const page = surface.page();
      const area = page && { width: page.width, height: page.height - Math.min(textHeight, page.height / 2) };
      const place = area && picturePlaces(files.length, area, middle, isDropped)[position];
      return place && { ...place, x: place.x - place.width / 2, y: place.y - place.height / 2 };
    };
    const parts = files.map((file) => async (position: number) => {
      const images = await loadPicture(file, () => placeOf(position));
      // The user may have dropped it at the edge.
      for (const image of images) keepOnPage(image, pageSize());
      return images;
    });
    return placeTogether(parts, undoKey, insert);
  }

  /** Resolves with the image in the middle of its box. */
  async function loadPicture(file: File, boxOfPicture: () => Rect | null | undefined): Promise<FabricObject[]> {
    const picture = await importFile(file);
    const box = boxOfPicture();
    if (!box) return [];
    const { x, y, width, height } = box;
    const image = createSourceImageDescriptor(picture.id, width, height, picture);
    const place = { id: newObjectId(), left: x + width / 2, top: y + height / 2 };
    return createStoredObjects([{ ...image, ...place }], media.address);
  }

  /** Shows each image as soon as it has loaded. All objects are one undo step, and selected at the end. */
  async function placeTogether(
    parts: readonly PagePart[],
    undoKey: string,
    { signal, startedAt, apply }: PendingInsert,
  ): Promise<FabricObject[]> {
    const added: FabricObject[] = [];
    /** By error code, so that ten damaged files cause one message. */
    const failures = new Map<string, unknown>();
    let left = parts.filter((part) => typeof part === 'function').length;
    waitingImages += left;
    const removeDrafts = () => {
      surface.canvas.remove(...added);
      surface.canvas.requestRenderAll();
    };
    signal.addEventListener('abort', removeDrafts);
    for (const part of parts) {
      const isLoading = typeof part === 'function';
      // A damaged file must not keep out the images after it.
      const objects = isLoading
        ? await part(added.length).catch((error: unknown) => {
            failures.set(codeOf(error) ?? messageOf(error), error);
            return [];
          })
        : part;
      if (signal.aborted) break;
      surface.add(...objects);
      // As drafts, they do not become a part of the undo step if the user draws before the last image arrives.
      for (const object of objects) {
        object.set({ sornDraft: true, selectable: false, evented: false, excludeFromExport: true });
      }
      added.push(...objects);
      if (!isLoading || objects.length === 0) continue;
      left -= 1;
      waitingImages -= 1;
    }
    for (const failure of failures.values()) ports.onFailure(failure);
    waitingImages -= left;
    if (added.length > 0) apply(() => keepDrafts(added, startedAt, undoKey));
    return added;
  }

  async function importFile(file: File) {
    const image = await withStableAppearance(file);
    return session.importPicture(new Uint8Array(await image.arrayBuffer()));
  }

  function keepDrafts(drafts: readonly FabricObject[], startedAt: number, key: string): void {
    surface.canvas.remove(...drafts);
    for (const object of drafts) object.set({ sornDraft: false, excludeFromExport: false });
    moveBesideCopies(surface, drafts);
    surface.add(...drafts);
    selectAdded(surface, drafts);
    surface.commitArrived(drafts, startedAt, { key });
  }

  /**
   * Deleting a page ends the undo history of all pages. So if the open page has no undo steps, the last change may have been
   * a deleted page.
   */
  async function undo(): Promise<void> {
    if (editor.undoPoint()) return;
    surface.endTextEditing();
    if (cancelable.cancelLatest()) return;
    const moved = pageMoves.undo();
    if (moved) await moved.catch(ports.onFailure);
    else if (surface.canUndo()) await trackInsert(surface.undo());
    else await pageTrash.undo().catch(ports.onFailure);
  }

  return {
    session,
    pageMoves,
    pageTrash,
    surface: {
      ...surface,
      undo,
      redo: () => trackInsert(surface.redo()),
    },
    editor,
    commands: {
      ...commands,
      copy: () => void (copyCells() || commands.copy()),
      cut: () => (copyCells() ? editor.changeTable({ action: 'clear-cells' }) : commands.cut()),
      selectAll() {
        // The table may be selected already, and its selected cells would be copied instead of everything.
        editor.store.setState({ cells: null });
        commands.selectAll();
      },
      paste: (copied: CopiedObjects) => trackInsert(cancelable.run((insert) => commands.paste(copied, insert))),
      duplicate: () => trackInsert(cancelable.run(commands.duplicate)),
    },
    media,
    thumbnails,
    showPage,
    /** For input that must not be lost while a page is loading. */
    whenLoaded: waitingInput.run,
    insertPictures,
    insertFromBoard,
    /** The number of images that are still being added. Large photos take seconds. */
    waitingImages: () => waitingImages,
    insertText,
    insertTable,
    takeFiles: (files: Promise<readonly File[]>) => void files.then(ports.takeFiles, ports.onFailure),
    /** While the page is loading, for example after a page was added, the canvas is about to be replaced. */
    setMeasure: (measure: DrawingPageMeasure, line?: PlanLine) =>
      waitingInput.run(() => surface.page()?.isReadOnly || surface.setMeasure(measure, line)),
    async dispose(onDiskError: () => void): Promise<boolean> {
      const isSaved = await session.close(onDiskError);
      session.connect(null);
      waitingInput.stop();
      await surface.dispose();
      await media.dispose();
      return isSaved;
    },
  };
}

function refuseMissingImage(error: unknown): never {
  console.warn('[slides] a copied image could not be read:', error);
  throw codedError('drawing_clipboard_media_missing');
}

function backgroundOf({ page, documentBackground }: PublicDrawingDocument) {
  return page.canvasBackground.preset === 'none' ? documentBackground : page.canvasBackground;
}
