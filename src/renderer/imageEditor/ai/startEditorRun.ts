/** Starts an AI tool on a layer or on the whole picture of an open document. */

import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import { type Rect, unionOf } from '../../../shared/board/geometry/rects.ts';
import type { PlainRecord, Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { Matrix } from '../../../shared/imageEditor/imageDocument.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { finishBeforeClosing } from '../../ai/kit/page/useResultBoard.ts';
import { assetsOfBoard } from '../../ai/kit/source/sourceAssets.ts';
import { startRun } from '../../ai/run/runs.ts';
import { storePicture } from '../../ai/run/storePicture.ts';
import { openBoards } from '../../project/index.ts';
import { composeDocument } from '../document/compositing/composeDocument.ts';
import { createCanvas, penOf } from '../document/surfaces.ts';
import { contentBoxes } from '../editor/hitLayers.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';
import { shiftLayer } from '../editor/layerEdits.ts';
import { IDENTITY, roundedOut } from '../editor/transformLayer.ts';
import { openDocuments } from './openDocuments.ts';
import { buildPlacementRecord, type DocumentTarget, type EditorRun, type Placement } from './sentRuns.ts';

export const DOCUMENT_DESTINATION = 'imageLayer';

/** No model accepts larger pictures. */
const LONGEST_SIDE = 4096;

export type Scope = 'layer' | 'picture';

export interface PreparedSource {
  /** The id of the stored picture. */
  assetId: string;
  /** The size of the stored picture, which may be smaller than its box in the document. */
  size: Size;
  /** The position of the picture in the document. */
  box: Rect;
  matrix: Matrix;
  layerId: string | null;
  boardId: ProjectId | null;
}

export interface EditorRunOptions {
  tool: string;
  scope: Scope;
  /** Replaces the area that the scope covers. It may extend beyond the document. */
  area?: Rect;
  boardId: ProjectId | null;
  placement?: Placement;
  /** The maximum length of the longer side of the picture that is sent. */
  longestSide?: number;
  /** Returns the settings of the tool, and stores other pictures that it needs, such as a mask. */
  settings: (source: PreparedSource) => Promise<PlainRecord> | PlainRecord;
}

/** Returns the job id, or null if the user is not signed in. */
export function startEditorRun(editor: ImageEditor, options: EditorRunOptions): Promise<string | null> {
  // Until the pictures are stored, closing the window would lose the run.
  return finishBeforeClosing(null, () => storeAndSend(editor, options));
}

async function storeAndSend(editor: ImageEditor, options: EditorRunOptions): Promise<string | null> {
  const { tool, boardId, placement = {} } = options;
  const { activeLayerId: activeId, layers } = editor.doc();
  const sentIds = layers.map(({ id }) => id);
  keepForResult(editor);
  const source = await storeSource(editor, options);
  const settings = await options.settings(source);
  const { box, matrix, layerId } = source;
  const { width, height } = box;
  const run: EditorRun = { tool, sourceId: layerId, sentIds, width, height, box, matrix, activeId };
  return send({ editor, tool, settings, boardId, run, placement }, { nodeId: '', assetId: source.assetId });
}

/** For tools that create a picture from text only. */
export function startNewPicture(
  editor: ImageEditor,
  { tool, settings, boardId }: { tool: string; settings: PlainRecord; boardId: ProjectId | null },
): Promise<string | null> {
  const { width, height, activeLayerId: activeId, layers } = editor.doc();
  keepForResult(editor);
  const run: EditorRun = {
    tool,
    sourceId: null,
    sentIds: layers.map(({ id }) => id),
    width,
    height,
    activeId,
    sourceless: true,
    box: { x: 0, y: 0, width, height },
  };
  return send({ editor, tool, settings, boardId, run, placement: { ownSize: true } }, null);
}

/**
 * The result needs its document, even if the user leaves the picture without editing it. Call this before the pictures are
 * uploaded: the document may be closed before the upload ends, and can't be saved afterwards.
 */
function keepForResult(editor: ImageEditor): void {
  void openDocuments.getState().get(editor.doc().docId)?.keepUnedited();
}

interface Sent {
  editor: ImageEditor;
  tool: string;
  settings: PlainRecord;
  boardId: ProjectId | null;
  run: EditorRun;
  placement: Placement;
}

function send(
  { editor, tool, settings, boardId, run, placement }: Sent,
  source: { nodeId: string; assetId: string } | null,
) {
  const target: DocumentTarget = {
    docId: editor.doc().docId,
    run: cloneBoardRecord({ ...run }) as PlainRecord,
    place: cloneBoardRecord({ ...buildPlacementRecord(placement) }) as PlainRecord,
  };
  return startRun({
    tool,
    settings,
    source,
    assets: assetsOfBoard(boardId),
    destination: {
      kind: 'feature',
      name: DOCUMENT_DESTINATION,
      target,
      boardId,
      nodeId: nodeOf(boardId, target.docId),
      isUnseen: true,
    },
  });
}

/** Returns the card of the document. A new document has none until it is saved on a board. */
function nodeOf(boardId: ProjectId | null, docId: string): string | null {
  const nodes = boardId ? (openBoards.get(boardId)?.board.store.getState().content.nodes ?? []) : [];
  return nodes.find(({ data }) => recordOf(data.imageDocRef).docId === docId)?.id ?? null;
}

async function storeSource(
  editor: ImageEditor,
  { tool, scope, area, boardId, longestSide = LONGEST_SIDE }: EditorRunOptions,
): Promise<PreparedSource> {
  const doc = editor.doc();
  const { surfaces } = editor.document;
  const layer = scope === 'layer' ? editor.activeLayer() : undefined;
  const content = layer && unionOf(contentBoxes(layer, surfaces));
  if (scope === 'layer' && !content) throw codedError('image_editor_layer_empty');
  const box = roundedOut(area ?? content ?? { x: 0, y: 0, width: doc.width, height: doc.height });
  const scale = Math.min(1, longestSide / Math.max(box.width, box.height));
  // The layer is drawn alone, without its opacity and without the layers below it.
  const shown = layer ? [{ ...layer, visible: true, opacity: 1, blend: 'normal' as const }] : doc.layers;
  const layers = shown.map((each) => shiftLayer(each, { x: -box.x, y: -box.y }));
  const canvas = composeDocument({ ...doc, width: box.width, height: box.height, layers }, surfaces, { scale });
  const assetId = await storePicture(await canvas.convertToBlob({ type: 'image/png' }), { boardId, feature: tool });
  const size = { width: canvas.width, height: canvas.height };
  return { assetId, size, box, matrix: doc.matrix ?? IDENTITY, layerId: layer?.id ?? null, boardId };
}

/** Returns a mask in the size of the source that is white inside the outlines. */
export function maskFileOf(
  outlines: readonly string[],
  { size, box }: Pick<PreparedSource, 'size' | 'box'>,
): Promise<Blob> {
  const mask = createCanvas(size.width, size.height);
  const pen = penOf(mask);
  pen.fillStyle = 'black';
  pen.fillRect(0, 0, size.width, size.height);
  pen.scale(size.width / box.width, size.height / box.height);
  pen.translate(-box.x, -box.y);
  pen.fillStyle = 'white';
  // One at a time. In a common path, areas that were drawn in opposite directions would cancel each other where they
  // overlap.
  for (const outline of outlines) pen.fill(new Path2D(outline));
  return mask.convertToBlob({ type: 'image/png' });
}
