/** Captures the view of the camera, stores it together with the references, and starts the run. */
import type { ProjectId } from '../../../shared/ids.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { placeUnseen, sizeOfAspect } from '../board/places.ts';
import { showToolResult } from '../kit/page/toolState.ts';
import { boardForResult } from '../kit/page/useResultBoard.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { copyPictureFor, type SourcePicture } from '../kit/source/sourcePicture.ts';
import { addResult } from '../run/addResult.ts';
import { startRun } from '../run/runs.ts';
import { savePicture, storePicture } from '../run/storePicture.ts';
import { readGeneration } from '../run/waitingNode.ts';
import { type ConceptBrief, settingsOf } from './brief/conceptBrief.ts';
import { storeFaceBoard, storeFurnitureBoard } from './brief/referenceBoard.ts';
import { captureSizeFor } from './room/capture.ts';
import { SURFACE_IDS } from './room/roomShape.ts';
import { renderOffscreenView } from './scene/roomPresenter.ts';
import { CONCEPT_TOOL, FEATURE } from './submitConcept.ts';

/**
 * The fields that copying a picture needs. Materials, the design reference and the own photo can
 * all be passed as this type.
 */
type SharedPicture = Pick<SourcePicture, 'assetId' | 'name' | 'boardId'>;

export async function generateImage(session: ToolSession, planned: ConceptBrief, fileName: string): Promise<void> {
  const board = boardForResult(session.board);
  const boardId = board?.boardId ?? null;
  // This comes before everything else, because the saved settings, the render and both reference
  // boards must use the asset ids of the copies. The spread leaves `planned` unchanged.
  const brief = await withReadablePictures({ ...planned, cameraViewConfirmed: true }, boardId);
  const saved = settingsOf(brief);
  const use = { boardId, feature: FEATURE };
  const { captureSize, sourceAspectRatio } = captureSizeFor(brief.aspectPresetId, brief.size);
  // The last size is always the preset's own, since '1K' never enlarges one. For '3:2' at '2K',
  // `captureSize` is 2048 × 1365, and the last size is 1536 × 1024.
  const [{ capture, depth, edges }, faceBoard, furnitureBoard] = await Promise.all([
    renderOffscreenView(brief, captureSize, captureSizeFor(brief.aspectPresetId, '1K').captureSize),
    storeFaceBoard(brief, use),
    storeFurnitureBoard(brief, use),
  ]);
  // The capture keeps its whole record, because `addResult` needs it. For the depth and edge
  // pictures, the ids are enough.
  const [picture, depthId, edgesId] = await Promise.all([
    savePicture(capture, use),
    storePicture(depth, use),
    storePicture(edges, use),
  ]);
  const structureLock = { depth: { assetId: depthId }, edges: { assetId: edgesId } };
  // Only the run gets the reference boards and the structure lock. A new node on the board stores
  // just `saved`.
  const settings = { ...saved, faceBoard, furnitureBoard, structureLock };
  const { assetId } = picture;
  // Reuses the node of an identical capture, so that repeated runs from one view don't fill the
  // board with copies. Without a board, there is no node.
  const nodeId = board
    ? (findCapture(board, assetId) ??
      addResult(board.board, {
        tool: CONCEPT_TOOL,
        settings: saved,
        saved: picture,
        natural: captureSize,
        fileName,
        source: { assetId: '', nodeId: null },
      }))
    : null;
  // The place is reserved by the preset's ratio, such as '3:2', and not by the rounded pixels of
  // the capture.
  const jobId = await startRun({
    tool: CONCEPT_TOOL,
    settings,
    source: { nodeId: nodeId ?? '', assetId },
    assets: assetsOfBoard(boardId),
    destination: board ? placeUnseen(board.board, nodeId, sizeOfAspect(sourceAspectRatio)) : { kind: 'window' },
  });
  // Without a job, the page stays as it is. The stored pictures and a node added above are not
  // removed here.
  if (!jobId) return;
  const source = { assetId, nodeId, boardId, name: fileName };
  const shown = { kind: 'run', jobId, boardId, source } as const;
  showToolResult(CONCEPT_TOOL, session, { settings: session.settings, source, shown });
}

/**
 * Copies the reference pictures, so that the server and other users of the board can read them. Materials of the online
 * library only exist on this computer at first, and the pictures of a reopened room may belong to another user.
 */
async function withReadablePictures(brief: ConceptBrief, boardId: ProjectId | null): Promise<ConceptBrief> {
  // Passes null through, and otherwise replaces only `assetId` and `boardId`, so all other fields
  // of the picture survive.
  const readable = async <Picture extends SharedPicture>(picture: Picture | null): Promise<Picture | null> => {
    return picture && { ...picture, assetId: await copyPictureFor(picture, boardId, FEATURE), boardId };
  };
  // A shallow copy is enough, because the loop replaces whole entries and never changes one in
  // place.
  const surfaces = { ...brief.surfaces };
  for (const id of SURFACE_IDS) {
    const entry = surfaces[id];
    surfaces[id] = { ...entry, materialSelection: await readable(entry.materialSelection) };
  }
  const designReference = await readable(brief.designReference);
  return { ...brief, surfaces, designReference, ownPhoto: await readable(brief.ownPhoto) };
}

/** The same view may already have been captured for an earlier result. */
function findCapture({ board }: BoardSession, assetId: string): string | null {
  // The tool is compared too, because a node of another tool may show the same asset.
  const node = board.store
    .getState()
    .content.nodes.find(({ data }) => textOf(data.assetId) === assetId && readGeneration(data)?.tool === CONCEPT_TOOL);
  return node?.id ?? null;
}
