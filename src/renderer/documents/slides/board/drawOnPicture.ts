/**
 * Opens slides for drawing on an image of the board. Drawing on the same image again opens the same slides. Other copies of
 * the image in the project have their own.
 */
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { BoardNode } from '../../../../shared/board/model.ts';
import type { DrawingDocumentListEntry } from '../../../../shared/drawing/drawingDocument.ts';
import { PAGE_PRESETS } from '../../../../shared/drawing/pageSetup.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textOf } from '../../../../shared/records/looseValues.ts';
import { nameWithoutExtension } from '../../../../shared/records/texts.ts';
import { dataUrlOf } from '../../../board/assets/dataUrlOf.ts';
import type { BoardCanvasCore } from '../../../board/canvas/canvas.ts';
import { drawPicture } from '../../../board/nodes/picture/drawPicture.ts';
import { finalNodeOf } from '../../../board/nodes/picture/finalPicture.ts';
import { pictureOf } from '../../../board/nodes/picture/pictureOf.ts';
import { readPicture } from '../../../board/nodes/picture/readPicture.ts';
import { i18n } from '../../../locales/index.ts';
import { openPage, openPageFromHere } from '../../../platform/pages/navigation.ts';
import { readAllNodes } from '../../../project/session/readServerBoard.ts';
import { addToast, dismissToast } from '../../../ui/index.ts';
import { describeSlideError } from '../errorTexts.ts';
import { callDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';

interface PictureSource {
  sourceAssetId: string | null;
  sourceNodeId: string | null;
}

/**
 * `sourceNodeId` of new slides also contains the rotation of the image: "node@1" for one clockwise quarter turn. This mark
 * separates the two.
 */
const TURNS_MARK = '@';
const NOTICE = 'draw-on-picture';
const LONG_SIDE = PAGE_PRESETS.widescreen.width;

/** Prevents a second click from creating two documents, because a large image takes a while. */
const creations = createSingleFlight<string>();

const PICTURE_NODES = ['mediaNode', 'referenceNode', 'sourceNode', 'renderNode'];

export function isDrawable(node: BoardNode): boolean {
  const { assetId, isStill } = pictureOf(node);
  return PICTURE_NODES.includes(node.type) && assetId !== null && !isStill && node.data.isGhost !== true;
}

export async function openDrawingFromNode(
  canvas: BoardCanvasCore,
  node: BoardNode,
  { mayDuplicate = false } = {},
): Promise<void> {
  const openNext = openPageFromHere();
  await openOrCreate(canvas, await finalNodeOf(canvas.board, node), { mayDuplicate, openNext });
}

async function openOrCreate(
  canvas: BoardCanvasCore,
  node: BoardNode,
  { mayDuplicate, openNext }: { mayDuplicate: boolean; openNext: ReturnType<typeof openPageFromHere> },
): Promise<void> {
  const { boardId } = canvas.board;
  try {
    const { documents, isComplete } = await listProjectSlides(boardId);
    const { assetId: sourceAssetId, turns } = pictureOf(node);
    const source = { sourceAssetId, sourceNodeId: `${node.id}${TURNS_MARK}${turns}` };
    const own = documents.filter((document) => nodeIdIn(document.sourceNodeId) === node.id);
    const ofCopies = latestDocumentForSource(own, source)
      ? []
      : documents.filter(isOfOtherNode(node.id, sourceAssetId));
    // The other node may be on another board of the project. If it was deleted, the image has replaced it.
    const placed = ofCopies.length > 0 ? await readAllNodes(boardId) : [];
    if (!placed && !mayDuplicate) return askBeforeCreating(canvas, node);
    const placedIds = new Set([...(placed ?? []), ...canvas.content().nodes].map(({ id }) => id));
    // Without this, drawing on a copy would change the slides of the original.
    const taken = ofCopies.filter(({ sourceNodeId }) => !placed || placedIds.has(nodeIdIn(sourceNodeId)));
    const available = documents.filter((document) => !taken.includes(document));
    const known = latestDocumentForSource(own, source) ?? latestDocumentForSource(available, source);
    const earlier = known
      ? null
      : (latestDocumentForSource(available, { ...source, sourceNodeId: null }) ?? latestOf(own));
    if (!known && !isComplete && !mayDuplicate) return askBeforeCreating(canvas, node);
    const creation = [boardId, sourceAssetId, source.sourceNodeId].join(' ');
    const id = known?.id ?? (await creations.run(creation, () => createAround(canvas, node, source)));
    const place = { id: boardId, document: id, ...(canvas.viewId && { canvas: canvas.viewId }) };
    dismissToast(NOTICE);
    openNext('slides', place);
    if (earlier) offerEarlierSlides(() => openPage('slides', { ...place, document: earlier.id }));
  } catch (error) {
    console.warn('[slides] a picture could not be opened for drawing:', error);
    addToast({ type: 'error', title: i18n.t('slideCards:drawFailed'), message: describeSlideError(error) });
  }
}

/** The personal space contains the slides of all projects, and copied projects show the same images. */
export async function listProjectSlides(boardId: ProjectId) {
  const documentSpace = drawingSpaceOf(boardId);
  const { documents, isComplete } = await callDrawings('drawing-document:list', { documentSpace, boardId });
  const isPersonal = documentSpace.kind === 'personal';
  return { documents: isPersonal ? documents.filter((entry) => entry.boardId === boardId) : documents, isComplete };
}

const isOfOtherNode = (nodeId: string, assetId: string | null) => (document: PictureSource) =>
  document.sourceAssetId === assetId && !['', nodeId].includes(nodeIdIn(document.sourceNodeId));

/** Without a connection, nobody knows whether slides for this image were already made on another computer. */
function askBeforeCreating(canvas: BoardCanvasCore, node: BoardNode): void {
  addToast({
    type: 'warning',
    message: i18n.t('slideCards:drawUnknown'),
    // The connection may come back only later.
    duration: 0,
    replaceKey: NOTICE,
    actions: [
      { label: i18n.t('common:actions.retry'), onClick: () => void openDrawingFromNode(canvas, node) },
      {
        label: i18n.t('slideCards:create'),
        onClick: () => void openDrawingFromNode(canvas, node, { mayDuplicate: true }),
      },
    ],
  });
}

/** Marks from before the image was rotated, cropped or edited don't fit it anymore, but must not seem lost. */
function offerEarlierSlides(open: () => void): void {
  addToast({
    message: i18n.t('slideCards:drawChanged'),
    duration: 10_000,
    actions: [{ label: i18n.t('slideCards:openEarlier'), onClick: open }],
  });
}

/**
 * Returns the slides that were last changed for this image and rotation. The image counts more than the node, because a
 * node can show another image later. Slides from older releases don't store the rotation, so they match any.
 */
export function latestDocumentForSource<Entry extends Pick<DrawingDocumentListEntry, 'updatedAt'> & PictureSource>(
  documents: readonly Entry[],
  { sourceAssetId, sourceNodeId }: PictureSource,
): Entry | null {
  if (!sourceAssetId && !sourceNodeId) return null;
  const turns = turnsIn(sourceNodeId);
  const made = documents.filter((document) => {
    const itsTurns = turnsIn(document.sourceNodeId);
    if (!sourceAssetId) return document.sourceNodeId === sourceNodeId;
    return document.sourceAssetId === sourceAssetId && (!turns || !itsTurns || turns === itsTurns);
  });
  return latestOf(made);
}

function latestOf<Entry extends Pick<DrawingDocumentListEntry, 'updatedAt'>>(
  documents: readonly Entry[],
): Entry | null {
  return documents.toSorted((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? ''))[0] ?? null;
}

export const nodeIdIn = (sourceNodeId: string | null) => sourceNodeId?.split(TURNS_MARK)[0] ?? '';
const turnsIn = (sourceNodeId: string | null) => sourceNodeId?.split(TURNS_MARK)[1];

async function createAround(canvas: BoardCanvasCore, node: BoardNode, source: PictureSource): Promise<string> {
  const { boardId, assets } = { boardId: canvas.board.boardId, assets: canvas.assets };
  const { assetId, turns } = pictureOf(node);
  // Draws the image as the board shows it (with its rotation), and in a format that slides can store.
  const surface = drawPicture(await readPicture(assets, assetId), turns);
  const blob = await surface.convertToBlob({ type: 'image/webp', quality: 0.95 });
  const scale = LONG_SIDE / Math.max(surface.width, surface.height);
  const fileName = textOf(node.data.fileName) || textOf(node.data.label);
  const { document } = await callDrawings('drawing-document:create', {
    documentSpace: drawingSpaceOf(boardId),
    boardId,
    kind: 'image-overlay',
    title: nameWithoutExtension(fileName) || i18n.t('markup:documents.untitled'),
    pageSetup: { width: Math.round(surface.width * scale), height: Math.round(surface.height * scale) },
    sourceDataUrl: await dataUrlOf(blob),
    sourceLabel: fileName,
    sourceMime: blob.type,
    ...source,
  });
  return document.id;
}
