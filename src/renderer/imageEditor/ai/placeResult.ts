/** Adds the result of an AI run to its document, as a layer above its source. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { RendererJob } from '../../../shared/channels/job.ts';
import {
  findLayer,
  type ImageDocument,
  type ImageLayer,
  type RasterLayer,
} from '../../../shared/imageEditor/imageDocument.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { assetsOfBoard } from '../../ai/kit/source/sourceAssets.ts';
import type { FinishedRun } from '../../ai/run/destinations.ts';
import { itemOfRun } from '../../ai/run/itemRuns.ts';
import { aiToolOf } from '../../ai/tools/registry.ts';
import { readPicture } from '../../board/nodes/picture/readPicture.ts';
import { i18n, textOf as translate } from '../../locales/index.ts';
import { beginOpening, placeOf } from '../../platform/pages/navigation.ts';
import { addToast } from '../../ui/index.ts';
import { imageDocRefOf } from '../document/documentOnBoard.ts';
import { canvasOfWorkingCopy, readWorkingCopy } from '../document/saving/workingCopy.ts';
import { type Canvas, drawOn } from '../document/surfaces.ts';
import { addResultAbove, changeLayers, cropDocument, layerBelowResult } from '../editor/layerEdits.ts';
import { newRasterLayer } from '../editor/newLayers.ts';
import { changeSince, IDENTITY, type SurfaceChange, transformCanvas } from '../editor/transformLayer.ts';
import { openDocument } from '../page/openRequests.ts';
import { extendedFrame } from './extendDocument.ts';
import { FOCUS_EXTEND_TOOL } from './imageEditSettings.ts';
import { type OpenDocument, openDocuments, openedDocument } from './openDocuments.ts';
import { softFrame, softMask } from './resultMask.ts';
import { type DocumentRun, hasResult, readDocumentTarget } from './sentRuns.ts';

export async function placeResult(finished: FinishedRun): Promise<'placed' | 'gone'> {
  const run = readDocumentTarget(finished.target);
  if (!run || !resultOf(finished)) return 'gone';
  const currentId = () => {
    const item = itemOfRun(finished.job.id);
    return (item && imageDocRefOf(item.node)?.docId) ?? run.docId;
  };
  if (!openDocuments.getState().has(currentId())) void notifyAboutClosedDocument(finished.job, currentId);
  const isOpen = (opened: OpenDocument) => [...openDocuments.getState().values()].includes(opened);
  for (;;) {
    const opened = await openedDocument(currentId);
    await addResult(opened, run, finished);
    // If the document was closed in the meantime, the layer may not be saved. The loop then waits until the document is
    // open again, and adds the layer only if it is missing.
    if ((await opened.keep()) && isOpen(opened)) return 'placed';
    if (isOpen(opened)) throw new Error('The document could not be saved here.');
  }
}

/** If the document was deleted, its results wait forever. The user must not be notified of them at each start. */
const NOTIFY_FOR_MS = 24 * 60 * 60 * 1_000;

/** The board doesn't show the result yet, so a user who has left the document would wait for it there. */
async function notifyAboutClosedDocument(
  { id: jobId, boardId, createdAt }: RendererJob,
  currentId: () => string,
): Promise<void> {
  const { route, params } = placeOf(location.hash);
  const isOpening = route === 'imageEditor' && params.document === currentId();
  if (isOpening || Date.now() - Date.parse(createdAt) > NOTIFY_FOR_MS) return;
  await i18n.loadNamespaces('activity');
  const open = async () => {
    const isWanted = beginOpening();
    const docId = currentId();
    const { session, node } = itemOfRun(jobId) ?? {};
    // A document that was never saved has no item, but a working copy.
    const copy = await readWorkingCopy(docId).catch(() => null);
    const place = {
      boardId: session?.boardId ?? copy?.boardId ?? boardId ?? null,
      canvasId: session?.canvasId ?? (await canvasOfWorkingCopy(docId)),
      node: node?.id ?? copy?.nodeId ?? null,
      name: textOf(node?.data.label) || (copy?.fileName ?? ''),
    };
    if (isWanted()) openDocument(docId, place);
  };
  addToast({
    type: 'success',
    message: translate('activity:ready'),
    actions: [{ label: translate('activity:openTool'), onClick: () => void open() }],
  });
}

const resultOf = ({ job }: FinishedRun) => job.resultAssetId ?? job.assetId;

async function addResult({ document }: OpenDocument, run: DocumentRun, finished: FinishedRun): Promise<void> {
  const { job, generation } = finished;
  if (hasResult(document.state.getState().doc, job.id)) return;
  const assets = assetsOfBoard(job.boardId);
  const picture = await readPicture(assets, resultOf(finished) ?? null);
  const outline = hasOutline(run) && generation.source ? await readPicture(assets, generation.source.assetId) : null;
  const maskAssetId = textOf(run.place.change?.maskAssetId);
  const mask = maskAssetId ? await readPicture(assets, maskAssetId) : null;
  await document.idle();
  // Another event may have added the layer while the pictures were being read.
  if (hasResult(document.state.getState().doc, job.id)) return;
  const { doc } = document.state.getState();
  const frame = extendedFrame(doc, run);
  const area = boxFor(run, picture, doc);
  // The document may have been cropped, resized or rotated since the source was sent.
  const change = run.run.matrix ? changeSince(run.run.matrix, doc) : IDENTITY;
  const draw = (image: ImageBitmap | Canvas) => transformCanvas(image, area, change, doc);
  const { canvas, box } = draw(picture);
  const layer: RasterLayer = {
    ...newRasterLayer(
      doc,
      textOf(run.place.change?.name) || translate(aiToolOf(generation.tool)?.label ?? 'imageEditor:ai.result'),
    ),
    ...box,
    origin: { tool: generation.tool, jobId: job.id, ...(job.historyId && { historyId: job.historyId }) },
  };
  if (outline) {
    const shape = draw(outline).canvas;
    drawOn(canvas, (pen) => {
      pen.globalCompositeOperation = 'destination-in';
      pen.drawImage(shape, 0, 0);
    });
  }
  const surfaces: SurfaceChange[] = [[layer.id, 'canvas', canvas]];
  const isPart = generation.tool === FOCUS_EXTEND_TOOL && run.place.ownSize === true;
  const shown = mask ? softMask(mask) : isPart ? softFrame(area) : null;
  if (shown) {
    surfaces.push([layer.id, 'maskCanvas', draw(shown).canvas]);
    layer.mask = { fill: 0, enabled: true, ...box };
  }
  mask?.close();
  picture.close();
  outline?.close();
  const { sourceId, sentIds, activeId = null } = run.run;
  document.change(
    (each) => {
      const clipped = findLayer(each.layers, sourceId)?.clipped && { clipped: true as const };
      const added = addResultAbove(each, layerBelowResult(each, run.run), { ...layer, ...clipped }, activeId);
      // Hide the source: otherwise, it would be visible through the transparent parts of the result.
      if (run.run.sourceless || run.place.keepSource) return frame ? cropDocument(added, frame) : added;
      // Without a source layer, the whole picture was sent. Layers that were added since must stay visible.
      const sources = new Set(sourceId ? [sourceId] : (sentIds ?? each.layers.map(({ id }) => id)));
      return changeLayers(added, sources, (source): ImageLayer => ({ ...source, visible: false }));
    },
    { surfaces, keepsRedo: true },
  );
}

function boxFor({ run, place }: DocumentRun, picture: ImageBitmap, doc: ImageDocument): Rect {
  if (!run.sourceless) return { ...run.box, ...place.at };
  // A picture without a source has no position yet. It is centered and as large as the document allows.
  const scale = Math.min(doc.width / picture.width, doc.height / picture.height);
  const [width, height] = [Math.round(picture.width * scale), Math.round(picture.height * scale)];
  return { x: Math.round((doc.width - width) / 2), y: Math.round((doc.height - height) / 2), width, height };
}

/**
 * Models return opaque pictures. If the source was a cut-out object, such as a sofa, the result is cut out along the
 * same outline.
 */
function hasOutline({ run }: DocumentRun): boolean {
  return !run.sourceless && run.tool !== FOCUS_EXTEND_TOOL;
}
