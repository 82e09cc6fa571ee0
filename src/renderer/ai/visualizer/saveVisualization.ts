/**
 * Creates the result: either the preview in full size, or a picture that the AI renders from it. Both can be added as a
 * new picture or as a layer.
 */

import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { genId } from '../../../shared/history/historyFields.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { layersOf, visibleLayers } from '../../../shared/layers/layerStack.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { hardenEdges, joinedMaskFile } from '../kit/mask/maskShapes.ts';
import { addToHistory, type MadePicture, saveResult } from '../kit/page/saveResult.ts';
import { showToolResult } from '../kit/page/toolState.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { layerIdOf } from '../layers/layerTarget.ts';
import { prepareLayer } from '../layers/newLayer.ts';
import { layerNodeOf, type PreparedLayer, startLayerRun } from '../layers/toolLayer.ts';
import { failureText } from '../run/failures.ts';
import { storePicture } from '../run/storePicture.ts';
import { isGpt } from '../tools/quality.ts';
import { SOURCE_MISSING } from '../tools/tool.ts';
import { buildClientRoi, buildOutputSizeRequest } from './request/maskRegion.ts';
import { materialNames } from './request/materialPrompt.ts';
import { REGION_IMAGES } from './submitVisualizer.ts';
import { encodeLaidPicture, type LaidPicture, laidSurfaces, prepareRegion } from './visualizerDrawing.ts';
import { type OutputChoice, settingsToSave, VISUALIZER_TOOL } from './visualizerSettings.ts';
import type { VisualizerState, VisualizerWork } from './visualizerWork.ts';

/**
 * Returns the layer that the surfaces were saved as, which the next one replaces. Otherwise, it would still show materials that
 * the user has removed since. Returns null if the user has hidden it, or has edited the picture since.
 */
export function replacedLayerOf(node: BoardNode | null, layerIds: readonly string[]): string | null {
  const stack = node && layersOf(node);
  // The last visible layer is the top one. It is undefined if all layers are hidden.
  const top = stack && visibleLayers(stack).at(-1);
  // Compares with all saved ids, not just the latest: the id of a job that failed later has no
  // layer, and the top layer is then still an earlier save.
  return top && layerIds.includes(top.layerId) ? top.layerId : null;
}

/**
 * Four routes start here. A rendered new picture goes through `session.run`, a shown new picture
 * through `saveResult`, a shown layer through `storeDrawing` and `addLayer`, and a rendered layer
 * through `startLayerRun`. Errors of the last three end in a message to the user, so the caller
 * doesn't see them.
 */
export async function saveVisualization(
  session: ToolSession,
  work: VisualizerWork,
  output: OutputChoice,
): Promise<void> {
  const state = work.store.getState();
  const { source, picture, assets } = session;
  const { cage, measuredPlanes, masks, photoId } = state;
  // Without a source, a cage or a loaded image element, nothing is saved and no message appears.
  // The natural size below exists only on an image element.
  if (!source || !cage || !(picture instanceof HTMLImageElement)) return;
  const size = { width: picture.naturalWidth, height: picture.naturalHeight };
  const surfaces = laidSurfaces(state.surfaces, masks);
  const request: LaidPicture = { assetId: source.assetId, photoId, cage, measuredPlanes, surfaces };
  const place = output.isLayer ? layerNodeOf(session) : null;
  // Takes the board as a parameter, because `session.run` passes its own. Only a rendered result
  // stores the pictures of the region, since a shown one sends no request to a model.
  const settingsFor = async (boardId: ProjectId | null) => {
    const settings = await settingsToSave(state, output, { size, boardId });
    if (output.mode === 'shown') return settings;
    return { ...settings, region: await storeRegion(session, { request, state, output, boardId }) };
  };
  const prompt = materialNames(surfaces);
  // A function, so that the costly drawing starts only on the routes that need it. A rendered
  // layer never calls it.
  const make = async () => ({ ...(await encodeLaidPicture(assets, request, masks)), prompt });

  if (output.mode === 'rendered' && !place) return session.run(({ boardId }) => settingsFor(boardId));
  await session.whileStarting(async () => {
    try {
      const boardId = session.board.session?.boardId ?? null;
      const settings = await settingsFor(boardId);
      // The `await` matters: without it, a rejection of `saveResult` would bypass the `catch`
      // below, and the user would get no message.
      if (!place) return await saveResult(session, settings, make);
      // Drawing the full size takes seconds, so do it first: `prepareLayer` refuses a picture that was cut meanwhile.
      const drawn = output.mode === 'shown' ? await storeDrawing(session, make) : null;
      // The mask joins the selections of all surfaces, so one layer covers them together.
      // `replacedLayerId` uses the state from the start of the call; a layer that was saved in the
      // meantime is not considered.
      const layer = await prepareLayer(place.board, place.node, {
        promptSummary: summaryOf(request),
        intentMask: await joinedMaskFile(selectionsOf(request, state), size, hardenEdges),
        engine: isGpt(output) ? 'gpt' : 'gemini',
        sizeChoice: 'fit',
        madeFrom: source.assetId,
        madeFromTurns: source.photo?.turns,
        replacedLayerId: replacedLayerOf(place.node, state.layerIds),
      });
      // `drawn` is null exactly when the mode isn't "shown"; the picture then comes from a job
      // instead of this computer.
      const jobId = drawn
        ? await addLayer(session, { settings, layer, drawn })
        : await startLayerRun(session, { settings, layer, place });
      // Remembers the layer for `replacedLayerOf` in the next save. For a rendered layer, this
      // happens once the job has started, so the id may belong to a job that fails later.
      if (jobId) work.addLayer(layerIdOf(jobId));
    } catch (error) {
      console.warn('[MaterialVisualizer] the result could not be saved:', messageOf(error));
      addToast({ type: 'error', message: failureText(messageOf(error), 'aiTools:result.notStored') });
    }
  });
}

function selectionsOf({ surfaces }: LaidPicture, { masks }: VisualizerState) {
  // A surface without a mask contributes an empty selection instead of stopping the save.
  return surfaces.map(({ id }) => memberOf(masks, id) ?? []);
}

/** Returns the text for the list of layers. */
function summaryOf({ surfaces }: LaidPicture): string {
  return surfaces
    .map(({ type, material }) => {
      const name = textOf(`materialVisualizer:surfaces.types.${type}`);
      // For example, a floor with the material "Oak" gives the translated word for floor, then ":
      // Oak". Without a material name, only the type remains.
      return material?.name ? `${name}: ${material.name}` : name;
    })
    .join(', ');
}

/**
 * A picture that is already stored, with the values that `addLayer` later copies into the history.
 */
interface Drawing {
  assetId: string;
  mime: string;
  prompt: string | undefined;
}

async function storeDrawing({ boardId }: ToolSession, make: () => Promise<MadePicture>): Promise<Drawing> {
  const { file, prompt } = await make();
  return { assetId: await storePicture(file, { boardId, feature: VISUALIZER_TOOL }), mime: file.type, prompt };
}

/** Returns the id of the job, or null if the layer could not be added. */
async function addLayer(
  session: ToolSession,
  { settings, layer, drawn }: { settings: PlainRecord; layer: PreparedLayer; drawn: Drawing },
): Promise<string | null> {
  const { source, boardId, tool } = session;
  if (!source) return null;
  const { placeLayer } = await import('../layers/placeLayer.ts');
  const { assetId } = drawn;
  // No server job exists for a picture drawn here, so the job is made up on the spot. Its id is
  // returned, and the caller derives the layer id from it.
  const job = { id: crypto.randomUUID(), createdAt: new Date().toISOString(), assetId };
  // Must come before the next steps: a layer that wasn't placed must neither be shown as a result
  // nor enter the history.
  if ((await placeLayer({ job, target: layer.destination.target })) !== 'placed') return null;
  showToolResult(VISUALIZER_TOOL, session, {
    settings: session.settings,
    shown: { kind: 'made', assetId, boardId, source },
  });
  // The server writes the history of a team itself, but only for results of its own jobs.
  if (namesTeamBoard(boardId)) return job.id;
  // The layer is already on the board at this point, so a failure here is only logged. If it were
  // thrown, the user would read that the result wasn't stored, and the next save wouldn't replace
  // this layer.
  await addToHistory(tool, {
    id: genId(),
    settings,
    boardId,
    nodeId: null,
    sourceAssetId: source.assetId,
    sourceNodeId: source.nodeId,
    resultAssetId: assetId,
    resultMime: drawn.mime,
    prompt: drawn.prompt,
  }).catch((error) => console.warn('[MaterialVisualizer] the history could not be written:', messageOf(error)));
  return job.id;
}

interface RegionRequest {
  request: LaidPicture;
  state: VisualizerState;
  output: OutputChoice;
  boardId: ProjectId | null;
}

/** Stores the pictures of the request, so that it can be repeated. */
async function storeRegion(
  { assets }: ToolSession,
  { request, state, output, boardId }: RegionRequest,
): Promise<PlainRecord> {
  // Without a region there is nothing to render, so the error stops the run before any picture is
  // stored.
  const region = await prepareRegion(assets, request, state.masks, output);
  if (!region) throw codedError(SOURCE_MISSING);
  // If one picture can't be stored, the whole call fails, so the settings never name an incomplete
  // set.
  const images = await Promise.all(
    REGION_IMAGES.map(async ({ key }) => {
      const assetId = await storePicture(region[key], { boardId, feature: VISUALIZER_TOOL });
      return { key, assetId };
    }),
  );
  // Both values come from the same plan, so the region and the output size match each other.
  return cloneBoardRecord({
    images,
    clientRoi: buildClientRoi(region.plan),
    outputSize: buildOutputSizeRequest(region.plan),
  });
}
