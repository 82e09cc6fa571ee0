/**
 * Everything that the wizard knows of a room. It is saved with the result and sent along with the request, so that both the
 * board and the history can open the room again as it was.
 */
import { cloneBoardRecord } from '../../../../shared/board/content/plainValues.ts';
import type { PlainRecord } from '../../../../shared/board/model.ts';
import { firstPresent, isRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { clampNumber, finiteNumber } from '../../../../shared/records/numbers.ts';
import { type Quality, readQuality } from '../../tools/quality.ts';
import type { SavedStyle } from '../../tools/savedStyle.ts';
import { readMaterial, type SurfaceMaterial } from '../../visualizer/surfaces.ts';
import { clampMockup, type Mockup, normalizeMockups } from '../furniture/mockups.ts';
import { type CameraControls, firstCamera, readCamera } from '../room/camera.ts';
import { aspectPreset } from '../room/capture.ts';
import { type Opening, readOpenings } from '../room/openings.ts';
import { type RoomDimensions, SURFACE_IDS, type SurfaceId } from '../room/roomShape.ts';
import { type LightingId, readLighting } from '../scene/roomLights.ts';
import {
  CUSTOM_FIELDS,
  DEFAULT_ROOM,
  DIMENSION_PRESETS,
  type DimensionPresetId,
  PAINTS,
  SPACE_TYPE_IDS,
  type SpaceType,
} from './choices.ts';

export type SurfaceEntry = {
  surfaceId: SurfaceId;
  /** What the user says about it. */
  description: string;
  /** A paint; counts if there is no material. */
  color: string;
  materialSelection: SurfaceMaterial | null;
  /** Of the material, in degrees, and its size compared to the real one. */
  rotation: number;
  scale: number;
};

export type FurnitureItem = { itemId: string; name: string };

/** A photograph of a whole room, whose look the surfaces take over. */
export type DesignPicture = {
  assetId: string;
  name: string;
  /** The board that the picture is read through. */
  boardId: string | null;
};

export type ConceptBrief = Quality & {
  domain: 'interior';
  spaceType: SpaceType | null;
  spaceTypeDetail: string;
  style: SavedStyle | null;
  lightingPreset: LightingId;
  dimensions: RoomDimensions;
  dimensionPresetId: DimensionPresetId;
  openings: Opening[];
  surfaces: Record<SurfaceId, SurfaceEntry>;
  designReference: DesignPicture | null;
  /** The items of the library that the volumes show. */
  furniture: FurnitureItem[];
  furnitureMockups: Mockup[];
  notes: string;
  cameraControls: CameraControls;
  cameraViewConfirmed: boolean;
  aspectPresetId: string;
};

const FIRST_COLORS: Readonly<Record<SurfaceId, string>> = {
  frontWall: '#f4f2ec',
  leftWall: '#f4f2ec',
  rightWall: '#f4f2ec',
  ceiling: '#f8f7f3',
  floor: '#c9b79c',
};
export const SCALE_LIMITS = { min: 0.25, max: 4 };

/** Settings of another release, and of the history, are read as far as they go. */
export function readConceptBrief(saved: PlainRecord): ConceptBrief {
  const camera = recordOf(saved.camera);
  const dimensions = readDimensions(saved.dimensions);
  const extras = recordOf(recordOf(saved.surfaces).extraNotes);
  const furniture = listOf(firstPresent(saved.furniture, extras.furniture)).map(recordOf);
  const mockups = normalizeMockups(firstPresent(saved.furnitureMockups, extras.furnitureMockups));
  const controls = firstPresent(saved.cameraControls, camera.cameraControls, camera.controls);
  const preset = DIMENSION_PRESETS.find(({ id }) => id === saved.dimensionPresetId)?.id;
  return {
    ...readQuality({
      tier: textOf(saved.tier) || textOf(saved.engineTier),
      size: textOf(saved.size) || textOf(saved.outputSize),
    }),
    domain: 'interior',
    spaceType: SPACE_TYPE_IDS.find((id) => id === saved.spaceType) ?? null,
    spaceTypeDetail: writtenText(saved.spaceTypeDetail),
    style: readStyle(saved.style),
    lightingPreset: readLighting(saved.lightingPreset) ?? 'daylight',
    dimensions,
    dimensionPresetId: preset ?? (isRecord(saved.dimensions) ? 'custom' : 'standard'),
    openings: Array.isArray(saved.openings) ? readOpenings(saved.openings, dimensions) : firstOpenings(dimensions),
    surfaces: readSurfaces(recordOf(saved.surfaces)),
    designReference: readDesignPicture(saved.designReference),
    furniture: furniture.flatMap(({ itemId, name }) =>
      textOf(itemId) ? [{ itemId: textOf(itemId), name: textOf(name) }] : [],
    ),
    furnitureMockups: mockups.map((mockup) => clampMockup(mockup, dimensions)),
    notes: writtenText(firstPresent(saved.notes, extras.description)),
    cameraControls: isRecord(controls) ? readCamera(controls, dimensions) : firstCamera(dimensions),
    cameraViewConfirmed: saved.cameraViewConfirmed === true,
    aspectPresetId: aspectPreset(firstPresent(saved.aspectPresetId, camera.aspectPresetId)).id,
  };
}

/** As it is saved. */
export function settingsOf(brief: ConceptBrief): PlainRecord {
  return cloneBoardRecord(brief);
}

/** As it is being written, with its spaces. */
function writtenText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function readStyle(value: unknown): SavedStyle | null {
  const { id, label, category, promptText } = recordOf(value);
  if (!textOf(id) && !textOf(promptText)) return null;
  return { id: textOf(id), label: textOf(label), category: textOf(category), promptText: textOf(promptText) };
}

function readDesignPicture(value: unknown): DesignPicture | null {
  const { assetId, name, boardId } = recordOf(value);
  return textOf(assetId) ? { assetId: textOf(assetId), name: textOf(name), boardId: textOf(boardId) || null } : null;
}

function readDimensions(value: unknown): RoomDimensions {
  const saved = recordOf(value);
  const lengths = CUSTOM_FIELDS.map(({ id, min, max }) => [
    id,
    clampNumber(finiteNumber(saved[id], DEFAULT_ROOM[id]), min / 1000, max / 1000),
  ]);
  return Object.fromEntries(lengths) as RoomDimensions;
}

/** An empty room still has a window and a door, or its light would say nothing. */
function firstOpenings(room: RoomDimensions): Opening[] {
  return readOpenings(
    [
      {
        id: 'window',
        kind: 'window',
        wall: 'leftWall',
        centerM: room.depthM * 0.45,
        widthM: 2.1,
        heightM: 1.7,
        sillM: 0.5,
      },
      { id: 'door', kind: 'door', wall: 'rightWall', centerM: 0.9 },
    ],
    room,
  );
}

function readSurfaces(saved: Readonly<Record<string, unknown>>): Record<SurfaceId, SurfaceEntry> {
  const entries = SURFACE_IDS.map((surfaceId): [SurfaceId, SurfaceEntry] => {
    const { description, color, materialSelection, rotation, scale } = recordOf(saved[surfaceId]);
    return [
      surfaceId,
      {
        surfaceId,
        description: writtenText(description),
        color: typeof color === 'string' && /^#[0-9a-f]{6}$/i.test(color) ? color : FIRST_COLORS[surfaceId],
        materialSelection: readMaterial(recordOf(materialSelection)),
        rotation: finiteNumber(rotation, 0) % 360,
        scale: clampNumber(finiteNumber(scale, 1), SCALE_LIMITS.min, SCALE_LIMITS.max),
      },
    ];
  });
  return Object.fromEntries(entries) as Record<SurfaceId, SurfaceEntry>;
}

export function hasSurfaceInput({ surfaceId, description, color, materialSelection }: SurfaceEntry): boolean {
  return materialSelection !== null || description.trim() !== '' || color !== FIRST_COLORS[surfaceId];
}

/** Null if something else covers the surface: a material, or what was written about it. */
export function paintOf({ surfaceId, color, materialSelection, description }: SurfaceEntry) {
  const isDescribed = description.trim() !== '' && color === FIRST_COLORS[surfaceId];
  if (materialSelection || isDescribed) return null;
  return PAINTS.find((paint) => paint.color === color) ?? null;
}

/** Whether there is anything that starting anew would throw away. */
export function recipeHasBriefContent(saved: PlainRecord): boolean {
  const brief = readConceptBrief(saved);
  const fresh = readConceptBrief({});
  const content = ({ tier: _, size: __, ...rest }: ConceptBrief) => JSON.stringify(rest);
  return content(brief) !== content(fresh);
}
