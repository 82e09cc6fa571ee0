/** Starts a region edit. Its result becomes a layer of the picture. */
import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { BoardNode, Size } from '../../../shared/board/model.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import {
  FULL_RESULT_RATIO,
  isValidLayerStackSnapshot,
  type Layer,
  layersOf,
  type SizeChoice,
} from '../../../shared/layers/layerStack.ts';
import type { Box } from '../../../shared/vision/boxGeometryHelper.ts';
import { imageNodeSize, newPicture } from '../../board/nodes/picture/newPicture.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { i18n, textOf } from '../../locales/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { askWhich } from '../../ui/index.ts';
import { isImageDocument } from '../board/generateDock.ts';
import { placeUnseen } from '../board/places.ts';
import { alphaOf, hardenEdges, isMaskEmpty, joinedMaskFile, type MaskShape, maskFile } from '../kit/mask/maskShapes.ts';
import { sizeText } from '../kit/sizeText.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { photoOfNode, type SourcePicture, settingsPictureFor } from '../kit/source/sourcePicture.ts';
import { findLayerOfJob, layerIdOf } from '../layers/layerTarget.ts';
import { canHaveLayers, prepareLayer } from '../layers/newLayer.ts';
import { failureText } from '../run/failures.ts';
import { startRun } from '../run/runs.ts';
import { storePicture } from '../run/storePicture.ts';
import { isGpt, type Quality, resultLongEdge } from '../tools/quality.ts';
import { maskBounds } from '../visualizer/request/maskRegion.ts';
import { knownAnalysis } from './analysis/nodeAnalysis.ts';
import { type Area, type AreaReference, MOST_AREAS } from './areas.ts';
import { visibleRect } from './figures/figure.ts';
import { figureMask } from './figures/figureImages.ts';
import { REGION_TOOL, type RegionSettings, wholePictureRequests } from './regionSettings.ts';
import { figureBox } from './request/peopleInsert.ts';
import { drawSketch } from './sketch/sketchMarks.ts';

const PICTURE_LOCKED = 'region_edit_picture_locked';
/** No model uses larger masks. */
const MASK_SIDE = 2048;
/** The layer engine interprets gray as the position of a new person or vehicle, which may extend beyond the area. */
const NEW_FIGURE = '#808080';
/** A new person is never exactly as large as its figure, and has a shadow. As a share of the figure's size. */
const FIGURE_MARGIN = 0.15;
/** The layer engine interprets blue as a point on a surface without an outline. */
const SURFACE_POINT = '#0000ff';

export type EditedArea = Omit<Area, 'number' | 'color'>;

export interface RegionEdit extends Omit<RegionSettings, 'areas' | 'analysisItems' | 'width' | 'height'> {
  areas: readonly EditedArea[];
  pictureSize: Size;
  /** True if the edit is started on a page of its own. Undo on the board does not cancel it then. */
  isUnseen?: boolean;
}

export interface StartedEdit {
  jobId: string;
  nodeId: string;
  settings: RegionSettings;
}

/** Returns null if the user has signed out or doesn't want the edit any more. */
export async function startRegionEdit(
  session: BoardSession,
  source: SourcePicture,
  { pictureSize, isUnseen = false, ...edit }: RegionEdit,
): Promise<StartedEdit | null> {
  const isMarked = edit.areas.length > 0 || edit.sketch.length > 0;
  // The layer of a marked area leaves out even changes, such as evening light, and small ones elsewhere, such as new plants.
  const isWhole = !isMarked || wholePictureRequests(edit).length > 0;
  // With a larger result, the whole photo would be replaced instead of only the areas.
  const sizeChoice = isWhole ? await chooseSize(edit, pictureSize) : 'fit';
  if (!sizeChoice) return null;
  const node = findSourceNode(session, source) ?? (await addSourceNode(session, source, pictureSize));
  if (!canHaveLayers(session, node)) throw codedError(PICTURE_LOCKED);
  const { boardId } = session;
  const maskSize = fitInto(pictureSize, MASK_SIDE);
  // On the board of a team, others could not read an image of this account when they open the settings.
  const storeReference = async (chosen: AreaReference): Promise<AreaReference> => ({
    ...chosen,
    assetId: await settingsPictureFor(chosen.assetId, boardId, REGION_TOOL),
  });
  const references = await Promise.all(edit.references.map(storeReference));
  const areas = await Promise.all(
    edit.areas.slice(0, MOST_AREAS).map(async ({ id, label, prompt, reference: chosen, item, figure, shapes }) => {
      const reference = chosen && (await storeReference(chosen));
      const selection = isMaskEmpty(shapes) ? null : await maskFile(shapes, maskSize);
      const mask = figure ? await figureMask(figure, maskSize) : selection;
      const maskAssetId = mask ? await storePicture(mask, { boardId, feature: REGION_TOOL }) : '';
      const box = figure ? figureBox(figure, pictureSize) : boxOf(shapes);
      return { id, label, prompt, reference, item, figure, maskAssetId, box };
    }),
  );
  const isRotated = isRotatedSince(node, source);
  const analysisItems = (!isRotated && knownAnalysis(session.board, node)?.items) || [];
  const photo = (node.id === source.nodeId && source.photo) || photoOfNode(node);
  const settings: RegionSettings = { ...edit, references, areas, analysisItems, ...pictureSize, photo };
  const layer = await prepareLayer(session, node, {
    promptSummary: summaryOf(settings),
    intentMask: isMarked ? await intentMaskOf(edit, maskSize) : null,
    engine: isGpt(settings) ? 'gpt' : 'gemini',
    sizeChoice,
    replacedLayerId: findChangedLayer(node, edit.changedJobId)?.layerId ?? null,
    ...(isRotated && { madeFrom: source.assetId, madeFromTurns: source.photo?.turns }),
    ...(isWhole && { whole: true }),
    // An arrow may point away from where it was drawn, so changes elsewhere count too.
    ...(!isWhole && edit.sketch.length > 0 && { open: true }),
  });
  const jobId = await startRun({
    tool: REGION_TOOL,
    settings: cloneBoardRecord(settings),
    assets: session.assets,
    source: layer.source,
    destination: { ...layer.destination, isUnseen },
  });
  return jobId ? { jobId, nodeId: node.id, settings } : null;
}

/** Returns the message for an error of `startRegionEdit`. */
export function startFailureText(error: unknown): string {
  const code = codeOf(error);
  return code === PICTURE_LOCKED ? textOf('regions:locked') : failureText(code ?? messageOf(error));
}

/** Asks whether a much larger result should enlarge the picture. Returns null if the user cancels the edit. */
async function chooseSize(quality: Quality, size: Size): Promise<SizeChoice | null> {
  const ratio = (resultLongEdge(quality, size) ?? 0) / Math.max(size.width, size.height);
  if (ratio <= FULL_RESULT_RATIO) return 'fit';
  const enlarged = sizeText({ width: Math.round(size.width * ratio), height: Math.round(size.height * ratio) });
  const isEnlarged = await askWhich({
    title: textOf('regions:enlarge.title'),
    message: i18n.t('regions:enlarge.detail', { size: sizeText(size), enlarged }),
    confirmLabel: textOf('regions:enlarge.enlarge'),
    otherLabel: textOf('regions:enlarge.keep'),
  });
  if (isEnlarged === null) return null;
  return isEnlarged ? 'full' : 'fit';
}

/** A small copy of the selection is sufficient for its box. */
function boxOf(shapes: readonly MaskShape[]): Box | null {
  const side = 250;
  const bounds = isMaskEmpty(shapes) ? null : maskBounds(alphaOf(shapes, { width: side, height: side }));
  if (!bounds) return null;
  const { x, y, width, height } = bounds;
  const unit = 1000 / side;
  return [y * unit, x * unit, (y + height) * unit, (x + width) * unit];
}

function summaryOf({ areas, wishes, sketch, sketchPrompt }: RegionSettings): string {
  const requests = areas.map(({ label, prompt, figure }) =>
    [figure ? textOf(`canvas:figures.types.${figure.type}`) : label, prompt.trim()].filter(Boolean).join(': '),
  );
  const sketched = sketch.length > 0 ? [textOf('regions:sketch'), sketchPrompt.trim()].filter(Boolean).join(': ') : '';
  return [...requests, sketched, wishes.trim()].filter(Boolean).join(', ');
}

/** Returns true if the photo was rotated on the board after the source was read. The areas still fit the source. */
export function isRotatedSince(node: BoardNode, { nodeId, photo }: SourcePicture): boolean {
  return node.id === nodeId && photo !== undefined && photo.turns !== pictureOf(node).turns;
}

/**
 * Finds the node that shows the picture, or from which it was opened before layers were added. Image documents are left
 * out, because they can't have layers, and so are photos that were cropped or replaced since, because the areas don't fit
 * them. Their picture is copied to the board instead, and so is a file whose copy on the board was already edited.
 */
export function findSourceNode({ board }: BoardSession, { nodeId, assetId, photo }: SourcePicture): BoardNode | null {
  const nodes = board.store.getState().content.nodes.filter((node) => !isImageDocument(node));
  const shows = (node: BoardNode) => pictureOf(node).assetId === assetId;
  const isBase = (node: BoardNode) => shows(node) || layersOf(node)?.base.sourceAssetId === assetId;
  const isSource = (node: BoardNode) =>
    node.id === nodeId && (!photo || photoOfNode(node).assetId === photo.assetId || isBase(node));
  // The areas would be at the wrong place of a rotated copy.
  return nodes.find(isSource) ?? nodes.find((node) => shows(node) && !pictureOf(node).turns) ?? null;
}

/**
 * Returns true if the result of a run was added to the photo, even if the photo was cropped or its layers were merged
 * since.
 */
export function isEditFinished(node: BoardNode | null, jobId: string | null): boolean {
  const stack = node?.data.layerStack;
  const id = layerIdOf(jobId);
  return (
    isValidLayerStackSnapshot(stack) &&
    stack.layers.some(({ layerId, mergedLayerIds }) => layerId === id || mergedLayerIds?.includes(id))
  );
}

/**
 * Finds the layer of the edit that the user is changing. A hidden layer is not replaced: the user sees the picture
 * without it, possibly with a newer version.
 */
export function findChangedLayer(node: BoardNode | null, changedJobId: string | null): Layer | null {
  const layer = findLayerOfJob(node, changedJobId);
  const isVisible = node && layer && layersOf(node)?.view.visibleLayerIds.includes(layer.layerId);
  return isVisible ? layer : null;
}

/** Adds the picture to the board, so that it can get a layer. */
export async function addSourceNode(session: BoardSession, source: SourcePicture, size: Size): Promise<BoardNode> {
  const { board, assets } = session;
  const id = `img2img_src_${crypto.randomUUID()}`;
  const besideNodeId = source.boardId === session.boardId ? source.nodeId : null;
  const { rect: free, parentId } = placeUnseen(board, besideNodeId, imageNodeSize(size));
  // A free place beside the source has its size. After a crop, the picture that was sent has another shape.
  const scale = Math.min(free.width / size.width, free.height / size.height);
  const rect = { ...free, width: size.width * scale, height: size.height * scale };
  const file = await readPictureFile(assetsOfBoard(source.boardId), source.assetId);
  const saved = await assets.saveImage(file, { id, ...rect });
  const node = {
    ...newPicture({ id, rect, saved, natural: size, fileName: source.name }),
    ...(parentId && { parentId }),
  };
  if (!board.edit([{ type: 'nodes.add', nodes: [node] }]).ok) throw codedError('board_read_only');
  return node;
}

/** Returns the intent mask for the layer. Areas that only have a pin are marked as a point on a surface. */
function intentMaskOf({ areas, sketch }: Pick<RegionEdit, 'areas' | 'sketch'>, size: Size): Promise<Blob> {
  const selected = areas.filter(({ shapes, figure }) => !figure && !isMaskEmpty(shapes));
  return joinedMaskFile(
    selected.map(({ shapes }) => shapes),
    size,
    (pen) => {
      hardenEdges(pen);
      drawSketch(pen, sketch, '#ffffff');
      pen.fillStyle = NEW_FIGURE;
      for (const { figure } of areas) {
        if (!figure) continue;
        const { x, y, width, height } = visibleRect(figure, size);
        const [besides, above] = [width * FIGURE_MARGIN, height * FIGURE_MARGIN];
        pen.fillRect(x - besides, y - above, width + 2 * besides, height + 2 * above);
      }
      pen.fillStyle = SURFACE_POINT;
      for (const { item, shapes } of areas) {
        if (!item || !isMaskEmpty(shapes)) continue;
        pen.beginPath();
        pen.arc((item.x / 1000) * size.width, (item.y / 1000) * size.height, size.width / 100, 0, Math.PI * 2);
        pen.fill();
      }
    },
  );
}

function fitInto({ width, height }: Size, side: number): Size {
  const scale = Math.min(1, side / Math.max(width, height));
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}
