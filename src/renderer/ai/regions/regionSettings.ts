/** The settings that are saved with every region edit, so that it can be repeated and changed. */
import { type LooseRecord, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { type Box, readBox } from '../../../shared/vision/boxGeometryHelper.ts';
import { type BoardPhoto, readPhoto } from '../kit/source/sourcePicture.ts';
import { type Quality, readEditQuality } from '../tools/quality.ts';
import { type AnalysisItem, readAnalysis, type SceneDomain } from './analysis/analysisItems.ts';
import type { AreaReference } from './areas.ts';
import { atmospherePrompts, type ChosenAtmosphere, readAtmosphere } from './atmospheres/atmospheres.ts';
import { type Figure, readFigure } from './figures/figure.ts';
import { readSketch, type SketchMark } from './sketch/sketchMarks.ts';

export const REGION_TOOL = 'detailEdit';

export type StoredArea = {
  id: string;
  label: string;
  prompt: string;
  reference: AreaReference | null;
  item: AnalysisItem | null;
  figure: Figure | null;
  /** The id of a mask that is white where the picture may change, or where the figure is visible. */
  maskAssetId: string;
  /** The box around the selection in thousandths of the picture. Null if nothing is selected. */
  box: Box | null;
};

export type RegionSettings = Quality & {
  areas: readonly StoredArea[];
  /** All items of the analysis. The prompt protects those that were not selected. */
  analysisItems: readonly AnalysisItem[];
  /** Requests for the whole picture. */
  wishes: string;
  sketch: readonly SketchMark[];
  /** Explains the sketch. */
  sketchPrompt: string;
  atmosphere: ChosenAtmosphere;
  /** Pictures that serve as style references for the whole edit. */
  references: readonly AreaReference[];
  domain: SceneDomain | null;
  /** The size of the picture as the board shows it. */
  width: number;
  height: number;
  /** The photo that was marked. Null for results of older versions. */
  photo: BoardPhoto | null;
  /** The finished edit that the user is changing. Its layer is replaced by the next result. */
  changedJobId: string | null;
};

export const MOST_REFERENCES = 2;

export function readRegionSettings(settings: LooseRecord): RegionSettings {
  const { areas, references, wishes, domain, width, height, tier, size } = settings;
  return {
    ...readEditQuality({ tier: textOf(tier), size: textOf(size) }),
    areas: listOf(areas).map((area) => readArea(recordOf(area))),
    analysisItems: readAnalysis({ items: settings.analysisItems })?.items ?? [],
    wishes: typeof wishes === 'string' ? wishes : '',
    sketch: readSketch(settings.sketch),
    sketchPrompt: typeof settings.sketchPrompt === 'string' ? settings.sketchPrompt : '',
    atmosphere: readAtmosphere(settings.atmosphere),
    references: listOf(references)
      .flatMap((reference) => readReference(reference) ?? [])
      .slice(0, MOST_REFERENCES),
    domain: domain === 'interior' || domain === 'exterior' ? domain : null,
    width: Number(width) || 0,
    height: Number(height) || 0,
    photo: readPhoto(settings.photo),
    changedJobId: textOf(settings.changedJobId) || null,
  };
}

function readArea(area: LooseRecord): StoredArea {
  const box = readBox(area.box);
  return {
    id: textOf(area.id),
    label: textOf(area.label),
    prompt: textOf(area.prompt),
    reference: readReference(area.reference),
    item: readAnalysis({ items: [area.item] })?.items[0] ?? null,
    figure: readFigure(area.figure, box),
    maskAssetId: textOf(area.maskAssetId),
    box,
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
