/** Sends a region edit. The picture and its masks are prepared first, because the prompt depends on the result. */
import { cloneBoardRecord } from '../../../../shared/board/content/plainValues.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { PictureSize } from '../../../board/assets/boardAssets.ts';
import { type ReadableAssets, readPictureFile } from '../../../board/nodes/picture/readPicture.ts';
import { editPolicy, isGpt } from '../../tools/quality.ts';
import { pictureData, type Restore, requireSource, SOURCE_MISSING, type SubmitTool } from '../../tools/tool.ts';
import type { AnalysisItem } from '../analysis/analysisItems.ts';
import { type RegionSettings, readRegionSettings, type StoredArea, wholePictureRequests } from '../regionSettings.ts';
import {
  buildDetailEditPrompt,
  type EditRequest,
  globalReferenceLabel,
  globalReferencePromptLines,
  manualMaskLabel,
  requestReferenceLabel,
} from './editPrompt.ts';
import { GUIDE_LABEL, guideImage, withSmallGuide } from './guideImage.ts';
import { attachManualEditMasks } from './manualEditMasks.ts';
import { centerOf, peopleInsertOf } from './peopleInsert.ts';
import { moveItem } from './providerCoordinates.ts';

const FEATURE = 'detail-edit';
const REFERENCE_SIDE = 1024;
/** The source is not sent larger than the model can use for this output size. */
const SOURCE_SIDES: Readonly<Record<string, PictureSize>> = { '1K': 2048, '2K': 2048, '4K': 4096 };

export const submitRegionEdit: SubmitTool = async ({ request, settings, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const edit = readRegionSettings(settings);
  const { areas, references, domain, width, height } = edit;
  const picture = await pictureData(assets, assetId, SOURCE_SIDES[edit.size] ?? 2048);
  const imageEditDomain = domain === 'exterior' ? 'architecture' : 'interior';
  const requestPolicy = {
    feature: FEATURE,
    imageEditDomain,
    activityMessageKey: 'activity:job.preparingServerInputsMessage',
    ...editPolicy(edit, { width, height }, { isPadded: true }),
  };
  const masks = await masksOf(assets, areas);
  const guide = await guideImage(picture, edit);
  const prepared = await invoke('detail-edit:prepare-provider-input', {
    sourceData: picture.data,
    sourceMime: picture.mime,
    extraImages: guide ? [...masks, guide] : masks,
    requestPolicy,
  });
  const padding = recordOf(prepared.paddingMetadata);
  const transform = recordOf(padding.providerInputTransform ?? padding.source);
  const prompt = buildDetailEditPrompt({
    basePrompt: wholePictureRequests(edit).join('\n'),
    requests: requestsOf(areas, transform),
    items: edit.analysisItems,
    sketch: edit.sketch.length > 0 ? { guideLabel: GUIDE_LABEL, prompt: edit.sketchPrompt } : null,
    globalReferences: globalReferencePromptLines(references),
  });
  const refImages = [
    ...(await withSmallGuide(listOf(prepared.extraImages).map(recordOf))),
    ...(await requestReferences(assets, areas)),
    ...(await globalReferences(assets, edit)),
  ];
  return invoke('render:submit', {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    sourceBase64: textOf(prepared.sourceData),
    sourceMime: textOf(prepared.sourceMime),
    provider: textOf(recordOf(requestPolicy).requestedProvider),
    ...(isGpt(edit) && { model: edit.tier }),
    prompt,
    resolution: edit.size,
    quality: edit.tier,
    refImages,
    ...attachManualEditMasks(
      {
        img2imgEdit: editRecord(edit, imageEditDomain),
        requestPolicy: { ...requestPolicy, providerInputPadding: padding },
      },
      masks,
    ),
  });
};

async function masksOf(assets: ReadableAssets, areas: readonly StoredArea[]): Promise<LooseRecord[]> {
  const masks = await Promise.all(
    areas.map(async ({ id, label, maskAssetId, figure, box }, index) => {
      if (!maskAssetId) return null;
      // The original file is read, because a smaller copy could have gray edges or be a JPEG.
      const file = await readPictureFile(assets, maskAssetId).catch((cause) => {
        throw codedError(SOURCE_MISSING, { cause });
      });
      return {
        role: figure ? 'people-placement-mask' : 'manual-edit-mask',
        label: manualMaskLabel(index + 1),
        requestId: id,
        requestIndex: index + 1,
        requestLabel: label || `Area ${index + 1}`,
        regionIds: [id],
        ...(figure && {
          regionId: id,
          regionIndex: index + 1,
          stampType: figure.type,
          box_2d: box,
          center: box && centerOf(box),
          mannequin: true,
        }),
        data: new Uint8Array(await file.arrayBuffer()).toBase64(),
        mime: 'image/png',
      };
    }),
  );
  return masks.filter((mask) => mask !== null);
}

async function requestReferences(assets: ReadableAssets, areas: readonly StoredArea[]): Promise<LooseRecord[]> {
  const found = await Promise.all(
    areas.map(async ({ id, label, reference }, index) => {
      if (!reference) return null;
      return {
        ...(await referenceImage(assets, reference.assetId)),
        role: 'request-reference',
        label: requestReferenceLabel(index + 1),
        requestId: id,
        requestIndex: index + 1,
        requestLabel: label || `Area ${index + 1}`,
      };
    }),
  );
  return found.filter((reference) => reference !== null);
}

function globalReferences(assets: ReadableAssets, { references }: RegionSettings): Promise<LooseRecord[]> {
  return Promise.all(
    references.map(async ({ assetId, label }, index) => ({
      ...(await referenceImage(assets, assetId)),
      role: 'global-reference',
      label: globalReferenceLabel(label, index),
    })),
  );
}

async function referenceImage(assets: ReadableAssets, assetId: string) {
  return { ...(await pictureData(assets, assetId, REFERENCE_SIDE)), refAssetId: assetId, originalRefAssetId: assetId };
}

function requestsOf(areas: readonly StoredArea[], transform: LooseRecord): EditRequest[] {
  return areas.map(({ id, label, prompt, reference, item, figure, maskAssetId }, index) => ({
    id,
    figure,
    label,
    prompt,
    item: item && moveItem<AnalysisItem>(item, transform),
    maskLabel: maskAssetId ? manualMaskLabel(index + 1) : null,
    referenceLabel: reference && requestReferenceLabel(index + 1),
  }));
}

/** The data that the server's history stores. `restoreRegionEdit` reads it. */
function editRecord(edit: RegionSettings, imageEditDomain: string): LooseRecord {
  const { areas, analysisItems, wishes, atmosphere, tier, size, domain, references, width, height } = edit;
  const figures = areas.flatMap(({ figure, ...area }, index) =>
    figure ? [{ ...area, figure, maskLabel: manualMaskLabel(index + 1) }] : [],
  );
  return {
    feature: FEATURE,
    imageEditDomain,
    basePrompt: wholePictureRequests(edit).join('\n'),
    wishes,
    atmosphere,
    engineTier: tier,
    output: { size },
    analysisItems,
    sketch: edit.sketch,
    userSketchPrompt: edit.sketchPrompt,
    manualRegions: areas.filter(({ item, figure }) => !item && !figure).flatMap(regionsOf),
    peopleInsert: peopleInsertOf(figures, { width, height }),
    editRequests: areas.map((area) => ({ ...area, regions: regionsOf(area) })),
    references,
    domain,
    sourceSize: { width, height },
    photo: edit.photo,
  };
}

/** Returns the position of the area in thousandths of the picture. */
function regionsOf({ id, label, item, box: drawn }: StoredArea): LooseRecord[] {
  const box = drawn ?? item?.box_2d;
  if (!box) return item ? [{ id, label, x: item.x, y: item.y }] : [];
  return [{ id, label, ...centerOf(box), box_2d: box }];
}

export const restoreRegionEdit: Restore = ({ options, apiGenerationId }) => {
  const edit = recordOf(options.img2imgEdit);
  const { width, height } = recordOf(edit.sourceSize);
  return cloneBoardRecord(
    readRegionSettings({
      areas: edit.editRequests,
      analysisItems: edit.analysisItems,
      wishes: edit.wishes,
      sketch: edit.sketch,
      sketchPrompt: edit.userSketchPrompt,
      atmosphere: edit.atmosphere,
      references: edit.references,
      domain: edit.domain,
      tier: edit.engineTier,
      size: recordOf(edit.output).size,
      width,
      height,
      photo: edit.photo,
      changedJobId: apiGenerationId,
    }),
  );
};
