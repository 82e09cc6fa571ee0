/** Sends the captured view to the AI, which furnishes the room. Also restores the room from the history. */
import type { PlainRecord } from '../../../shared/board/model.ts';
import { isRecord, type LooseRecord, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { qualityPolicy } from '../tools/quality.ts';
import { pictureData, type Restore, requireSource, type SubmitTool, type ToolRequest } from '../tools/tool.ts';
import { type ConceptBrief, readConceptBrief, settingsOf, spaceOf } from './brief/conceptBrief.ts';
import { assembleConceptPrompt, OWN_PHOTO_LABEL, STRUCTURE_LABELS } from './brief/conceptPrompt.ts';
import {
  type CaptureContract,
  captureSizeFor,
  cropGateOf,
  projectDepthVanishingPoint,
  type SurfacePolygons,
  surfacePolygonsOf,
} from './room/capture.ts';
import { SURFACE_IDS } from './room/roomShape.ts';

/**
 * Also the key under which the editor reads its tool state and schedules its saves, so both must
 * use the same value.
 */
export const CONCEPT_TOOL = 'concept';
export const FEATURE = 'conceptToImage';

/**
 * References and structure pictures are requested at half the side of the captured view, which
 * carries the room itself.
 */
const REFERENCE_SIDE = 2048;
const CAPTURE_SIDE = 4096;

/** The reference pictures that `generateImage` has stored for the run. */
const REFERENCE_BOARDS = [
  { key: 'faceBoard', kind: 'finish-board', surfaceId: 'faceBoard', label: 'material board' },
  { key: 'furnitureBoard', kind: 'furniture-board', surfaceId: 'extraNotes', label: 'furniture board' },
  { key: 'designReference', kind: 'design-reference', surfaceId: 'designReference', label: 'design reference' },
  { key: 'ownPhoto', kind: 'own-photo', surfaceId: 'extraNotes', label: OWN_PHOTO_LABEL },
] as const;

/**
 * Turns the settings into one render request. The brief, the capture size and the surface polygons
 * are worked out once and go into both the prompt and the recipe, so the saved recipe describes
 * the same geometry as the prompt.
 */
export const submitConcept: SubmitTool = async ({ request, settings, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const brief = readConceptBrief(settings);
  const contract = captureSizeFor(brief.aspectPresetId, brief.size);
  const surfacePolygons = surfacePolygonsOf(spaceOf(brief), brief.cameraControls, contract.captureSize);
  // The ids and labels of the furniture board are parallel lists, joined by index. Ids "a" and "b"
  // with labels "1" and "2" give a map from "a" to 1 and from "b" to 2, so the prompt can name
  // pieces by their numbers on the board.
  const { ids, labels } = recordOf(settings.furnitureBoard);
  const numbers = listOf(ids).map((id, index) => [textOf(id), Number(listOf(labels)[index])] as const);
  // Must be read before the prompt is assembled, because the prompt depends on whether there is at
  // least one structure picture.
  const structureLock = await readStructureLock(settings, assets);
  const { positivePrompt } = assembleConceptPrompt({
    brief,
    surfacePolygons,
    captureSize: contract.captureSize,
    furnitureNumbers: new Map(numbers),
    isLocked: structureLock.length > 0,
    boardSurfaces: SURFACE_IDS.filter((id) => listOf(recordOf(settings.faceBoard).ids).includes(id)),
  });
  const { data: sourceBase64, mime: sourceMime } = await pictureData(assets, assetId, CAPTURE_SIDE);
  // The boards come first and the structure pictures last. `assetRefs` is made from this list, so
  // it has the same order.
  const refImages = [...(await readReferences(settings, assets)), ...structureLock];
  const places = {
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    anchorNodeId: nodeId,
    boardId: request.boardId ?? null,
  };
  // The places come after the recipe fields and win over fields of the same name. The recipe is
  // sent twice, in the edit and in the policy, and `restoreConcept` looks in both.
  const recipe = { ...recipeOf(brief, contract, surfacePolygons), ...places, sourceMime };
  const policy = qualityPolicy(brief);
  const domains = { domain: brief.domain, imageEditDomain: brief.domain, sceneType: brief.domain };
  // The fields of the incoming request are spread first, so the values set here replace them.
  // `assetRefs` repeats the references without `data`, which keeps the picture contents out of the
  // edit record.
  return invoke('render:submit', {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    sourceBase64,
    sourceMime,
    provider: 'gemini',
    prompt: positivePrompt,
    resolution: brief.size,
    quality: brief.tier,
    refImages,
    img2imgEdit: {
      feature: FEATURE,
      mode: FEATURE,
      ...domains,
      ...places,
      basePrompt: positivePrompt,
      editRequests: [],
      peopleInsert: { enabled: false },
      presets: [],
      engineTier: brief.tier,
      output: { ...policy.output, size: brief.size, format: 'png' },
      assetRefs: refImages.map(({ data: _, ...reference }) => reference),
      conceptToImageRecipe: recipe,
    },
    requestPolicy: {
      ...policy,
      feature: FEATURE,
      imageEditFeature: FEATURE,
      imageEditDomain: brief.domain,
      ...places,
      activityMessageKey: 'activity:job.preparingServerInputsMessage',
      conceptToImagePhase: '7-B',
      attachedReferenceCount: refImages.length,
      conceptToImageRecipe: recipe,
      // The light and the style affect the whole picture.
      stylePreset: brief.style,
    },
  });
};

/** Pictures that show the geometry of the source without its colors. */
const STRUCTURE_PICTURES = [
  { key: 'depth', label: STRUCTURE_LABELS.depth },
  { key: 'edges', label: STRUCTURE_LABELS.edges },
] as const;

/**
 * Returns the depth and edge pictures that the settings name, in that fixed order. A missing one
 * is left out, and without either the list is empty, so the prompt is assembled as not locked.
 */
async function readStructureLock(settings: PlainRecord, assets: ToolRequest['assets']) {
  const pictures = recordOf(settings.structureLock);
  const references = await Promise.all(
    STRUCTURE_PICTURES.map(async ({ key, label }) => {
      const id = textOf(recordOf(pictures[key]).assetId);
      if (!id) return null;
      return {
        ...(await pictureData(assets, id, REFERENCE_SIDE)),
        assetId: id,
        refAssetId: id,
        label,
        role: 'reference',
      };
    }),
  );
  return references.filter((reference) => reference !== null);
}

async function readReferences(settings: PlainRecord, assets: ToolRequest['assets']) {
  const references = await Promise.all(
    REFERENCE_BOARDS.map(async ({ key, kind, surfaceId, label }, order) => {
      // A board without an asset id is skipped. `order` is the position in REFERENCE_BOARDS, not
      // in the result: with only a furniture board and an own photo, the orders are 1 and 3.
      const { assetId, labels, ids } = recordOf(settings[key]);
      if (!textOf(assetId)) return null;
      const id = textOf(assetId);
      return {
        ...(await pictureData(assets, id, REFERENCE_SIDE)),
        assetId: id,
        refAssetId: id,
        originalRefAssetId: id,
        canonicalReferenceAssetId: id,
        surfaceId,
        order,
        label,
        role: 'surface-reference',
        providerRole: 'surface-reference',
        board: { kind, labels: listOf(labels), itemIds: listOf(ids) },
      };
    }),
  );
  return references.filter((reference) => reference !== null);
}

/** The saved brief, with the positions of all objects in the picture. */
function recipeOf(brief: ConceptBrief, contract: CaptureContract, surfacePolygons: SurfacePolygons): LooseRecord {
  const { cameraControls, furniture, furnitureMockups, notes, surfaces } = brief;
  const { captureSize } = contract;
  const cropGate = cropGateOf(captureSize, brief.domain);
  const selectedView = {
    cameraData: {
      ...cameraControls,
      depthVanishingPoint: projectDepthVanishingPoint(cameraControls, captureSize, brief.domain),
    },
    cameraControls,
    surfacePolygons,
    cropGate,
    ...contract,
  };
  // Later fields win over the spread ones. `surfaces` gets the extra entry "extraNotes" with the
  // notes and the furniture, the same id that the furniture board and the own photo refer to. The
  // camera repeats the selected view and adds the controls under a second name.
  return {
    ...brief,
    ...contract,
    feature: FEATURE,
    imageEditDomain: brief.domain,
    engineTier: brief.tier,
    outputSize: brief.size,
    stylePreset: brief.style?.id ?? null,
    dimensionInputMode: brief.dimensionPresetId === 'custom' ? 'custom' : 'preset',
    briefingState: { cameraViewConfirmed: brief.cameraViewConfirmed },
    surfaces: { ...surfaces, extraNotes: { surfaceId: 'extraNotes', description: notes, furniture, furnitureMockups } },
    selectedView,
    camera: { ...selectedView, controls: cameraControls },
  };
}

/**
 * Takes the first of four places in the entry that holds a record, so the order of the list is the
 * order of preference.
 */
export const restoreConcept: Restore = (entry) => {
  const { options } = entry;
  const recipe = [
    options.conceptToImageRecipe,
    recordOf(entry).conceptToImageRecipe,
    recordOf(options.img2imgEdit).conceptToImageRecipe,
    recordOf(options.requestPolicy).conceptToImageRecipe,
  ].find(isRecord);
  // Without a recipe, an empty record is read, as for a brief without any settings. Reading and
  // writing back gives the settings the same form that the editor uses.
  return settingsOf(readConceptBrief((recipe ?? {}) as PlainRecord));
};
