/** The settings that are saved with every region edit, so that it can be repeated and changed. */
import type { PersonMotionKey } from '../../../shared/ai/editVocabulary.ts';
import { IMAGE_MODEL_LABELS } from '../../../shared/ai/generationOptionLabelPolicy.ts';
import { GPT_IMAGE_25_QUALITIES, gptImage25GridSize } from '../../../shared/ai/gptImage25Options.ts';
import type { Size } from '../../../shared/board/model.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { IMAGE_ENGINES, type Quality, qualityPolicy, readQuality } from '../tools/quality.ts';
import { type AnalysisItem, readAnalysis, type SceneDomain } from './analysis/analysisItems.ts';
import { type AreaReference, FIGURES } from './areas.ts';
import { atmospherePrompts, type ChosenAtmosphere, readAtmosphere } from './atmospheres.ts';

export const REGION_TOOL = 'detailEdit';

export type StoredArea = {
  id: string;
  label: string;
  prompt: string;
  reference: AreaReference | null;
  item: AnalysisItem | null;
  figure: PersonMotionKey | null;
  /** The id of a mask that is white where the picture may change. */
  maskAssetId: string;
};

export type RegionSettings = Quality & {
  areas: readonly StoredArea[];
  /** All items of the analysis. The prompt protects those that were not selected. */
  analysisItems: readonly AnalysisItem[];
  /** Requests for the whole picture. */
  wishes: string;
  atmosphere: ChosenAtmosphere;
  /** Pictures that serve as style references for the whole edit. */
  references: readonly AreaReference[];
  domain: SceneDomain | null;
  /** The size of the picture as the board shows it. */
  width: number;
  height: number;
};

export const MOST_REFERENCES = 2;
const GPT = 'gpt-image-2.5-sunburst';

/** GPT renders materials and small details more precisely than the other models, but takes longer. */
export const REGION_ENGINES = [...IMAGE_ENGINES, { tier: GPT, label: IMAGE_MODEL_LABELS[GPT] ?? GPT }] as const;

export function readRegionSettings(settings: LooseRecord): RegionSettings {
  const { areas, references, wishes, domain, width, height, tier, size } = settings;
  return {
    ...readQuality({ tier: textOf(tier), size: textOf(size) }),
    ...(tier === GPT && { tier: GPT }),
    areas: listOf(areas).map((area) => readArea(recordOf(area))),
    analysisItems: readAnalysis({ items: settings.analysisItems })?.items ?? [],
    wishes: typeof wishes === 'string' ? wishes : '',
    atmosphere: readAtmosphere(settings.atmosphere),
    references: listOf(references)
      .flatMap((reference) => readReference(reference) ?? [])
      .slice(0, MOST_REFERENCES),
    domain: domain === 'interior' || domain === 'exterior' ? domain : null,
    width: Number(width) || 0,
    height: Number(height) || 0,
  };
}

function readArea(area: LooseRecord): StoredArea {
  return {
    id: textOf(area.id),
    label: textOf(area.label),
    prompt: textOf(area.prompt),
    reference: readReference(area.reference),
    item: readAnalysis({ items: [area.item] })?.items[0] ?? null,
    figure: FIGURES.find((known) => known === area.figure) ?? null,
    maskAssetId: textOf(area.maskAssetId),
  };
}

function readReference(value: unknown): AreaReference | null {
  const { assetId, label } = recordOf(value);
  return textOf(assetId) ? { assetId: textOf(assetId), label: textOf(label) } : null;
}

/** Returns all requests for the whole picture. Empty if only areas change. */
export function wholePictureRequests({ wishes, atmosphere }: Pick<RegionSettings, 'wishes' | 'atmosphere'>): string[] {
  return [wishes.trim(), ...atmospherePrompts(atmosphere)].filter(Boolean);
}

export const isGpt = ({ tier }: Quality) => tier === GPT;

/** Returns the fields that tell the server which model to use and how large the result should be. */
export function enginePolicy(quality: Quality, size: Size): LooseRecord {
  const sourceAspectRatio = size.height > 0 ? size.width / size.height : null;
  const output = { size: quality.size, sourceAspectRatio };
  if (!isGpt(quality)) return { ...qualityPolicy(quality), output };
  const provider = 'fal-gpt-image-2.5';
  const gptImage25 = {
    model: GPT,
    quality: GPT_IMAGE_25_QUALITIES[2],
    imageSize: gptImage25GridSize(quality.size, size),
  };
  return {
    requestedTier: GPT,
    requestedModel: GPT,
    requestedSize: quality.size,
    selectedProvider: provider,
    requestedProvider: provider,
    output,
    gptImage25,
  };
}
