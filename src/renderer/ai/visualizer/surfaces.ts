/**
 * The saved surfaces of a picture that get a new material. Positions and sizes are independent of the picture's
 * resolution.
 */
import type { Size } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isRecord, type LooseRecord, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { clampNumber, finiteNumber } from '../../../shared/records/numbers.ts';
import { normalizeTilePatternSettings, type TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { SURFACE_TYPES, type SurfaceType } from '../../../shared/vision/masks.ts';
import { MEASURED_KINDS, type MeasuredPlane, type RoomCage } from '../../../shared/vision/roomCage.ts';
import { resolveShadingSettings, type ShadingSettings } from './painting/shadingMaps.ts';
import { readCage } from './planes/cage.ts';

/** The description of a material in the online library, which is sent to the image model. */
export type OnlineMaterialContext = {
  categoryId: string | null;
  folderId: string | null;
  folderLabel: string | null;
  itemId: string | null;
  materialName: string | null;
  search: string | null;
  source: 'online';
};

export interface RealSize {
  widthM: number;
  heightM: number;
}

/** The size is that of the area that the picture shows. */
export interface SurfaceMaterial extends RealSize {
  assetId: string;
  /** The board that grants access to the picture. */
  boardId: ProjectId | null;
  name: string;
  /** The size of one tile in millimeters. How many tiles the picture shows is unknown, so the user enters its width. */
  tile?: Size;
  online: OnlineMaterialContext | null;
}

/** The position and the look of a material on its surface. */
export interface MaterialLaying {
  scale: number;
  /** In degrees. */
  rotation: number;
  /** As shares of the material's picture. */
  offsetX: number;
  offsetY: number;
}

export interface VisualizerSurface {
  id: string;
  type: SurfaceType;
  material: SurfaceMaterial | null;
  laying: MaterialLaying;
  shading: ShadingSettings;
  /** The tile pattern. Null if the material is used as its picture shows it. */
  pattern: TileManagerSettings | null;
}

/** "user" means that the user has adjusted the cage. All others are estimates of `estimateRoom`. */
export type CageOrigin = 'user' | 'geometry' | 'vanishingPoint' | 'default';

export interface VisualizerPlan {
  surfaces: readonly VisualizerSurface[];
  cage: RoomCage | null;
  cageOrigin: CageOrigin;
  /** Empty if the room was not measured, or if the user has adjusted the cage. */
  measuredPlanes: readonly MeasuredPlane[];
  /** The layers that these surfaces were saved as. Some may still be in progress, or may have failed. */
  layerIds: readonly string[];
}

export const LAYING_DEFAULTS: MaterialLaying = { scale: 1, rotation: 0, offsetX: 0, offsetY: 0 };
/** The scale follows from the size that the user enters, so its range is much wider than that of the slider. */
const SCALE_LIMITS = { min: 0.001, max: 1000 };
/** The assumed size of pictures with an unknown scale. */
export const USUAL_MATERIAL_M = 1.2;
const MOST_SURFACES = 12;
const ORIGINS: readonly CageOrigin[] = ['user', 'geometry', 'vanishingPoint', 'default'];

export function newSurface(type: SurfaceType, others: readonly VisualizerSurface[]): VisualizerSurface {
  const id = String(Math.max(0, ...others.map((surface) => Number(surface.id))) + 1);
  return {
    id,
    type,
    material: null,
    laying: LAYING_DEFAULTS,
    shading: resolveShadingSettings({}),
    pattern: null,
  };
}

export function canAddSurface({ surfaces }: VisualizerPlan): boolean {
  return surfaces.length < MOST_SURFACES;
}

/** Reads saved surfaces. Invalid ones are left out, and there is always at least one surface. */
export function readPlan(saved: unknown): VisualizerPlan {
  const { surfaces, cage, cageOrigin, measuredPlanes, layerIds } = recordOf(saved);
  const read = listOf(surfaces).filter(isRecord).slice(0, MOST_SURFACES).map(readSurface);
  const known = read.filter(
    ({ id }, index) => /^\d{1,3}$/.test(id) && read.findIndex((one) => one.id === id) === index,
  );
  return {
    surfaces: known.length ? known : [newSurface('floor', [])],
    cage: readCage(cage),
    cageOrigin: ORIGINS.find((origin) => origin === cageOrigin) ?? 'default',
    measuredPlanes: listOf(measuredPlanes).filter(isRecord).flatMap(readPlane),
    layerIds: listOf(layerIds).map(textOf),
  };
}

function readPlane({ kind: savedKind, points: savedPoints, widthM, heightM }: LooseRecord): MeasuredPlane[] {
  const kind = MEASURED_KINDS.find((each) => each === savedKind);
  const points = listOf(savedPoints).map((point) => {
    const { x, y } = recordOf(point);
    return { x: finiteNumber(x, Number.NaN), y: finiteNumber(y, Number.NaN) };
  });
  const isWhole = points.length === 4 && points.every(({ x, y }) => Number.isFinite(x + y));
  if (!kind || !isWhole) return [];
  return [{ kind, points: points as unknown as MeasuredPlane['points'], ...readSize({ widthM, heightM }) }];
}

function readSurface({ id, type, material, laying, shading, pattern }: LooseRecord): VisualizerSurface {
  const { scale, rotation, offsetX, offsetY } = recordOf(laying);
  return {
    id: textOf(id),
    type: SURFACE_TYPES.find((each) => each === type) ?? 'floor',
    material: readMaterial(recordOf(material)),
    laying: {
      scale: clampNumber(finiteNumber(scale, 1), SCALE_LIMITS.min, SCALE_LIMITS.max),
      rotation: finiteNumber(rotation, 0) % 360,
      offsetX: finiteNumber(offsetX, 0),
      offsetY: finiteNumber(offsetY, 0),
    },
    shading: resolveShadingSettings(recordOf(shading)),
    pattern: isRecord(pattern) ? normalizeTilePatternSettings(pattern) : null,
  };
}

function readSize({ widthM, heightM }: LooseRecord): RealSize {
  const length = (value: unknown) => clampNumber(finiteNumber(value, USUAL_MATERIAL_M), 0.001, 100);
  return { widthM: length(widthM), heightM: length(heightM) };
}

export function readMaterial(saved: LooseRecord): SurfaceMaterial | null {
  const { assetId, boardId, name, online } = saved;
  if (!textOf(assetId)) return null;
  const facts = recordOf(online);
  const tile = {
    width: finiteNumber(recordOf(saved.tile).width, 0),
    height: finiteNumber(recordOf(saved.tile).height, 0),
  };
  const text = (key: keyof OnlineMaterialContext) => textOf(facts[key]) || null;
  return {
    assetId: textOf(assetId),
    boardId: textOf(boardId) || null,
    name: textOf(name),
    ...readSize(saved),
    ...(tile.width > 0 && tile.height > 0 && { tile }),
    online:
      facts.source === 'online'
        ? {
            categoryId: text('categoryId'),
            folderId: text('folderId'),
            folderLabel: text('folderLabel'),
            itemId: text('itemId'),
            materialName: text('materialName'),
            search: text('search'),
            source: 'online',
          }
        : null,
  };
}
