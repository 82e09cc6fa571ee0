/**
 * All settings of the wizard. They are saved with the result and sent with the request, so that the room can be
 * reopened from the board and from the history.
 */

import { cloneBoardRecord } from '../../../../shared/board/content/plainValues.ts';
import type { PlainRecord } from '../../../../shared/board/model.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { firstPresent, isRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { clampNumber, finiteNumber } from '../../../../shared/records/numbers.ts';
import { type Quality, readQuality } from '../../tools/quality.ts';
import type { SavedStyle } from '../../tools/savedStyle.ts';
import { readMaterial, type SurfaceMaterial } from '../../visualizer/surfaces.ts';
import { clampMockup, type Mockup, normalizeMockups } from '../furniture/mockups.ts';
import { type CameraControls, firstCamera, readCamera, resizeCamera } from '../room/camera.ts';
import { aspectPreset } from '../room/capture.ts';
import { firstOpenings, type Opening, readOpenings } from '../room/openings.ts';
import {
  DOMAINS,
  type Domain,
  type RoomDimensions,
  type Space,
  SURFACE_IDS,
  type SurfaceId,
} from '../room/roomShape.ts';
import { type LightingId, readLighting } from '../scene/roomLights.ts';
import {
  CUSTOM_FIELDS,
  DEFAULT_SIZES,
  DIMENSION_PRESETS,
  type DimensionPresetId,
  PAINTS,
  type SpaceType,
  spaceTypesOf,
} from './choices.ts';

export type SurfaceEntry = {
  surfaceId: SurfaceId;
  /** The user's description of the surface. */
  description: string;
  /** A paint color. It is ignored if there is a material. */
  color: string;
  materialSelection: SurfaceMaterial | null;
  /** The rotation of the material in degrees, and its scale relative to the real size. */
  rotation: number;
  scale: number;
};

export type FurnitureItem = { itemId: string; name: string };

/** A reference picture: either a photo of a whole room for its surfaces, or a photo of furniture. */
export type ReferencePicture = {
  assetId: string;
  name: string;
  /** The board that grants access to the picture. */
  boardId: ProjectId | null;
};

/** The photo of a whole room. */
export type DesignReference = ReferencePicture & {
  /** The corners of the surfaces in the photo, and the descriptions that the surfaces got from it. */
  cutOuts?: Partial<Record<SurfaceId, { corners: unknown; description: string }>>;
};

export type ConceptBrief = Quality & {
  domain: Domain;
  spaceType: SpaceType | null;
  spaceTypeDetail: string;
  style: SavedStyle | null;
  lightingPreset: LightingId;
  dimensions: RoomDimensions;
  dimensionPresetId: DimensionPresetId;
  openings: Opening[];
  surfaces: Record<SurfaceId, SurfaceEntry>;
  designReference: DesignReference | null;
  /** The library items that are used for the furniture. */
  furniture: FurnitureItem[];
  furnitureMockups: Mockup[];
  /** The user's own photo, for all pieces that are marked accordingly. */
  ownPhoto: ReferencePicture | null;
  notes: string;
  cameraControls: CameraControls;
  cameraViewConfirmed: boolean;
  aspectPresetId: string;
};

const WALLS = { frontWall: '#f4f2ec', leftWall: '#f4f2ec', rightWall: '#f4f2ec' };
export const FIRST_COLORS: Readonly<Record<Domain, Readonly<Record<SurfaceId, string>>>> = {
  interior: { ...WALLS, ceiling: '#f8f7f3', floor: '#c9b79c' },
  architecture: { ...WALLS, ceiling: '#b9b6af', floor: '#b5b8ab' },
};
export const SCALE_LIMITS = { min: 0.25, max: 4 };

/** Reads saved settings, also from the history. Fields that this version doesn't know are ignored. */
export function readConceptBrief(saved: PlainRecord): ConceptBrief {
  const camera = recordOf(saved.camera);
  const domain = DOMAINS.find((id) => id === firstPresent(saved.domain, saved.imageEditDomain)) ?? 'interior';
  const dimensions = readDimensions(domain, saved.dimensions);
  const space = { ...dimensions, domain };
  const extras = recordOf(recordOf(saved.surfaces).extraNotes);
  const furniture = listOf(firstPresent(saved.furniture, extras.furniture)).map(recordOf);
  const mockups = normalizeMockups(firstPresent(saved.furnitureMockups, extras.furnitureMockups));
  const selectedView = recordOf(saved.selectedView);
  const controls = firstPresent(
    saved.cameraControls,
    selectedView.cameraControls,
    camera.cameraControls,
    camera.controls,
  );
  // Other versions may only have saved the position of the camera.
  const isConfirmed = [recordOf(saved.briefingState).cameraViewConfirmed, saved.cameraViewConfirmed].find(
    (value) => typeof value === 'boolean',
  );
  const preset = DIMENSION_PRESETS[domain].find(({ id }) => id === saved.dimensionPresetId)?.id;
  return {
    ...readQuality({
      tier: textOf(saved.tier) || textOf(saved.engineTier),
      size: textOf(saved.size) || textOf(saved.outputSize),
    }),
    domain,
    spaceType: spaceTypesOf(domain).find((id) => id === saved.spaceType) ?? null,
    spaceTypeDetail: writtenText(saved.spaceTypeDetail),
    style: readStyle(saved.style),
    lightingPreset: readLighting(saved.lightingPreset) ?? 'daylight',
    dimensions,
    dimensionPresetId: preset ?? (isRecord(saved.dimensions) ? 'custom' : DEFAULT_SIZES[domain].id),
    openings: Array.isArray(saved.openings) ? readOpenings(saved.openings, space) : firstOpenings(space),
    surfaces: readSurfaces(domain, recordOf(saved.surfaces)),
    designReference: readDesignReference(saved.designReference),
    furniture: furniture.flatMap(({ itemId, name }) =>
      textOf(itemId) ? [{ itemId: textOf(itemId), name: textOf(name) }] : [],
    ),
    furnitureMockups: mockups.map((mockup) => clampMockup(mockup, dimensions)),
    ownPhoto: readPicture(saved.ownPhoto),
    notes: writtenText(firstPresent(saved.notes, extras.description)),
    cameraControls: isRecord(controls) ? readCamera(controls, space) : firstCamera(space),
    cameraViewConfirmed: isConfirmed ?? isRecord(controls),
    aspectPresetId: aspectPreset(firstPresent(saved.aspectPresetId, selectedView.aspectPresetId, camera.aspectPresetId))
      .id,
  };
}

export function spaceOf({ domain, dimensions }: Pick<ConceptBrief, 'domain' | 'dimensions'>): Space {
  return { ...dimensions, domain };
}

/** Returns the changes for another size of the room or building. `readConceptBrief` then fits the furniture into it. */
export function resizedRoom(
  brief: ConceptBrief,
  dimensions: RoomDimensions,
): Pick<ConceptBrief, 'dimensions' | 'cameraControls' | 'openings' | 'furnitureMockups'> {
  const { openings, furnitureMockups, cameraControls } = brief;
  const [before, after] = [spaceOf(brief), { ...dimensions, domain: brief.domain }];
  const areUntouched = JSON.stringify(openings) === JSON.stringify(firstOpenings(before));
  return {
    dimensions,
    cameraControls: resizeCamera(before, after, cameraControls),
    openings: areUntouched ? firstOpenings(after) : openings,
    furnitureMockups,
  };
}

/** Returns the brief in the form in which it is saved. */
export function settingsOf(brief: ConceptBrief): PlainRecord {
  return cloneBoardRecord(brief);
}

/** The text is not trimmed, because the user may still be typing. */
function writtenText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function readStyle(value: unknown): SavedStyle | null {
  const { id, label, category, promptText } = recordOf(value);
  if (!textOf(id) && !textOf(promptText)) return null;
  return { id: textOf(id), label: textOf(label), category: textOf(category), promptText: textOf(promptText) };
}

function readPicture(value: unknown): ReferencePicture | null {
  const { assetId, name, boardId } = recordOf(value);
  return textOf(assetId) ? { assetId: textOf(assetId), name: textOf(name), boardId: textOf(boardId) || null } : null;
}

function readDesignReference(value: unknown): DesignReference | null {
  const picture = readPicture(value);
  const saved = recordOf(recordOf(value).cutOuts);
  const cutOuts = SURFACE_IDS.filter((id) => isRecord(saved[id])).map((id) => {
    const { corners, description } = recordOf(saved[id]);
    return [id, { corners, description: writtenText(description) }] as const;
  });
  return picture && { ...picture, ...(cutOuts.length > 0 && { cutOuts: Object.fromEntries(cutOuts) }) };
}

function readDimensions(domain: Domain, value: unknown): RoomDimensions {
  const saved = recordOf(value);
  const usual = DEFAULT_SIZES[domain].dimensions;
  const lengths = CUSTOM_FIELDS[domain].map(({ id, min, max }) => [
    id,
    clampNumber(finiteNumber(saved[id], usual[id]), min / 1000, max / 1000),
  ]);
  return Object.fromEntries(lengths) as RoomDimensions;
}

function readSurfaces(domain: Domain, saved: Readonly<Record<string, unknown>>): Record<SurfaceId, SurfaceEntry> {
  const entries = SURFACE_IDS.map((surfaceId): [SurfaceId, SurfaceEntry] => {
    const { description, color, materialSelection, rotation, scale } = recordOf(saved[surfaceId]);
    return [
      surfaceId,
      {
        surfaceId,
        description: writtenText(description),
        color: typeof color === 'string' && /^#[0-9a-f]{6}$/i.test(color) ? color : FIRST_COLORS[domain][surfaceId],
        materialSelection: readMaterial(recordOf(materialSelection)),
        rotation: finiteNumber(rotation, 0) % 360,
        scale: clampNumber(finiteNumber(scale, 1), SCALE_LIMITS.min, SCALE_LIMITS.max),
      },
    ];
  });
  return Object.fromEntries(entries) as Record<SurfaceId, SurfaceEntry>;
}

export function hasSurfaceInput(
  domain: Domain,
  { surfaceId, description, color, materialSelection }: SurfaceEntry,
): boolean {
  return materialSelection !== null || description.trim() !== '' || color !== FIRST_COLORS[domain][surfaceId];
}

/** Returns the paint of the surface, or null if it has a material, a description or a custom color instead. */
export function paintOf(domain: Domain, { surfaceId, color, materialSelection, description }: SurfaceEntry) {
  const isDescribed = description.trim() !== '' && color === FIRST_COLORS[domain][surfaceId];
  if (materialSelection || isDescribed) return null;
  return PAINTS.find((paint) => paint.color === color) ?? null;
}

/** Returns true if there are settings that the user would lose by starting over. */
export function recipeHasBriefContent(saved: PlainRecord): boolean {
  const brief = readConceptBrief(saved);
  const fresh = readConceptBrief({ domain: brief.domain });
  const content = ({ tier: _, size: __, ...rest }: ConceptBrief) => JSON.stringify(rest);
  return content(brief) !== content(fresh);
}
