/** What is saved with every region edit, so that it can be repeated and reworked. */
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
  /** White where the picture may change. */
  maskAssetId: string;
};

export type RegionSettings = Quality & {
  areas: readonly StoredArea[];
  /** Holds for the whole picture. */
  wishes: string;
  atmosphere: ChosenAtmosphere;
  /** Pictures whose look the whole edit follows. */
  references: readonly AreaReference[];
  domain: SceneDomain | null;
  /** Of the picture as the board shows it. */
  width: number;
  height: number;
};

export const MOST_REFERENCES = 2;
const GPT = 'gpt-image-2.5-sunburst';

/** It draws materials and small parts more exactly than the others, and takes longer. */
export const REGION_ENGINES = [...IMAGE_ENGINES, { tier: GPT, label: IMAGE_MODEL_LABELS[GPT] ?? GPT }] as const;

export function readRegionSettings(settings: LooseRecord): RegionSettings {
  const { areas, references, wishes, domain, width, height, tier, size } = settings;
  return {
    ...readQuality({ tier: textOf(tier), size: textOf(size) }),
    ...(tier === GPT && { tier: GPT }),
    areas: listOf(areas).map((area) => readArea(recordOf(area))),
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

/** Everything that is asked for the whole picture. Empty if only areas change. */
export function wholePictureRequests({ wishes, atmosphere }: Pick<RegionSettings, 'wishes' | 'atmosphere'>): string[] {
  return [wishes.trim(), ...atmospherePrompts(atmosphere)].filter(Boolean);
}

export const isGpt = ({ tier }: Quality) => tier === GPT;

/** Tells the server which model makes the result, and how large. */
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
