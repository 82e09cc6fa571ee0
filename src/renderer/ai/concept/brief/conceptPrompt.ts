/** Tells the image model about the room. The geometry is written out in numbers, so that the model keeps it. */
import type { Size } from '../../../../shared/board/model.ts';
import { furnitureKind } from '../furniture/kinds.ts';
import type { Mockup } from '../furniture/mockups.ts';
import type { CameraControls } from '../room/camera.ts';
import type { Polygon, SurfacePolygons } from '../room/capture.ts';
import { type RoomDimensions, SURFACE_IDS, type SurfaceId } from '../room/roomShape.ts';
import { LIGHTING_TEXTS, SPACE_TYPES } from './choices.ts';
import { type ConceptBrief, paintOf, type SurfaceEntry } from './conceptBrief.ts';

export const SURFACE_LABELS: Readonly<Record<SurfaceId, string>> = {
  frontWall: 'front wall',
  leftWall: 'left wall',
  rightWall: 'right wall',
  ceiling: 'ceiling',
  floor: 'floor',
};

export interface SurfaceLayout {
  label: string;
  screenRegion: string;
  sourceLayoutText: string;
  targetText: string;
  /** In per cent of the picture. */
  outline: Polygon;
}

export interface AssembledPrompt {
  brief: ConceptBrief;
  captureSize: Size;
  surfacePolygons: SurfacePolygons;
  /** The numbers of the items on the picture of the furniture, if there is one. */
  furnitureNumbers?: ReadonlyMap<string, number>;
  /** The surfaces on the picture of the materials. */
  boardSurfaces?: readonly SurfaceId[];
}

export function assembleConceptPrompt({
  brief,
  captureSize,
  surfacePolygons,
  furnitureNumbers = new Map(),
  boardSurfaces = [],
}: AssembledPrompt): { positivePrompt: string } {
  const { style, lightingPreset, surfaces, notes, furnitureMockups, openings } = brief;
  const layouts = buildSurfaceLayouts(surfacePolygons, captureSize);
  const doors = openings.length > 0 && 'Windows and doors stay exactly where source_image shows them.';
  const lines = [
    'Turn source_image into a photorealistic interior photograph of the finished room.',
    ...buildBaseLines([
      style?.promptText && `Style: ${style.promptText}`,
      `Lighting: ${LIGHTING_TEXTS[lightingPreset]}`,
    ]),
    buildSpaceLine(brief),
    brief.designReference &&
      'Design reference: take the materials, colors and mood of the picture "design reference", but none of its geometry or furniture.',
    `Camera: ${[describeCameraAim(brief.cameraControls), describeRoomPerspective(surfacePolygons)].filter(Boolean).join('; ')}.`,
    ...buildPlaneCornerLines(layouts),
    doors,
    buildFurnitureLine(furnitureMockups, brief, furnitureNumbers),
    ...SURFACE_IDS.flatMap((id) => surfaceLine(surfaces[id], layouts[id], boardSurfaces.includes(id)) ?? []),
    notes.trim() && `Additional wishes: ${notes.trim()}`,
  ];
  return { positivePrompt: lines.filter(Boolean).join('\n') };
}

export function buildSpaceLine({
  spaceType,
  spaceTypeDetail,
  dimensions,
}: Pick<ConceptBrief, 'spaceType' | 'spaceTypeDetail' | 'dimensions'>): string {
  const detail = spaceTypeDetail.replace(/\s+/g, ' ').trim();
  const type = [spaceType ? SPACE_TYPES[spaceType] : 'interior room', detail].filter(Boolean).join(' - ');
  const meters = (length: number) => `${Number(length.toFixed(2))} m`;
  const { widthM, depthM, heightM }: RoomDimensions = dimensions;
  const article = /^[aeiou]/i.test(type) ? 'an' : 'a';
  return `The space is ${article} ${type} with approximate dimensions of ${meters(widthM)} width, ${meters(depthM)} depth, and ${meters(heightM)} ceiling height.`;
}

export function describeCameraAim({ yaw }: Pick<CameraControls, 'yaw'>): string {
  const side = yaw > 0 ? 'right' : 'left';
  if (Math.abs(yaw) <= 0.15) return 'centered camera aim with the source_image viewing angle preserved';
  return Math.abs(yaw) <= 0.65 ? `turned slightly toward the ${side}` : `looking clearly into the ${side} side`;
}

export function describeRoomPerspective({ frontWall, leftWall, rightWall }: SurfacePolygons): string {
  if (!frontWall) return '';
  const sides = [leftWall && 'left', rightWall && 'right'].filter(Boolean).join(' and ');
  return sides
    ? `two-point corner perspective with adjacent wall planes meeting at the visible room corner and the ${sides} side plane visible`
    : 'one-point room perspective with the source_image camera angle preserved';
}

export function buildSurfaceLayouts(
  polygons: SurfacePolygons,
  { width, height }: Size,
): Partial<Record<SurfaceId, SurfaceLayout>> {
  const layouts = SURFACE_IDS.flatMap((id) => {
    const polygon = polygons[id];
    if (!polygon?.length) return [];
    const outline = polygon.map(([x, y]) => [percent(x / width), percent(y / height)] as const);
    const [xs, ys] = [outline.map(([x]) => x), outline.map(([, y]) => y)];
    const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
    const across = regionOf((left + right) / 200, ['left', 'center', 'right']);
    const down = regionOf((top + bottom) / 200, ['top', 'middle', 'bottom']);
    const label = SURFACE_LABELS[id];
    const screenRegion = `${across}/${down}`;
    const sourceLayoutText = `${label} = screen ${screenRegion} area (x ${left}-${right}%, y ${top}-${bottom}%)`;
    const targetText = `Target material area only: ${sourceLayoutText}.`;
    return [[id, { label, screenRegion, sourceLayoutText, targetText, outline }] as const];
  });
  return Object.fromEntries(layouts);
}

const percent = (share: number) => Math.round(share * 1000) / 10;

function regionOf(share: number, [first, middle, last]: readonly [string, string, string]): string {
  if (share < 0.36) return first;
  return share > 0.64 ? last : middle;
}

interface Edge {
  x: number;
  top: number;
  bottom: number;
}

export function buildPlaneCornerLines(layouts: Partial<Record<SurfaceId, SurfaceLayout>>): string[] {
  const faces = SURFACE_IDS.flatMap((id) => {
    const { label, outline = [] } = layouts[id] ?? {};
    return outline.length < 3 ? [] : [`${label} ${outline.map(([x, y]) => `(${x},${y})`).join(' ')}`];
  });
  if (!faces.length) return [];
  const corners = `Exact source plane corners (x%, y% of the image; every corner and edge line must stay at these positions): ${faces.join('; ')}.`;
  const front = layouts.frontWall;
  const [left, right] = [front && edgeOf(front.outline, Math.min), front && edgeOf(front.outline, Math.max)];
  if (!front || !left || !right) return [corners];
  return [corners, ...taperLine(front.label, left, right), wallHeightLock(front.label, left, right)];
}

function edgeOf(outline: Polygon, furthest: (...values: number[]) => number): Edge | null {
  const x = furthest(...outline.map(([at]) => at));
  const ys = outline.filter(([at]) => Math.abs(at - x) < 0.2).map(([, y]) => y);
  const [top, bottom] = [Math.min(...ys), Math.max(...ys)];
  return bottom > top ? { x, top, bottom } : null;
}

function taperLine(label: string, left: Edge, right: Edge): string[] {
  const [leftHeight, rightHeight] = [left.bottom - left.top, right.bottom - right.top];
  // Heights are given to a tenth, and so is their ratio.
  if (Math.max(leftHeight, rightHeight) < 1.1 * Math.min(leftHeight, rightHeight) - 1e-9) return [];
  const isRight = rightHeight > leftHeight;
  const [taller, shorter] = isRight ? [right, left] : [left, right];
  const [tallerSide, shorterSide] = isRight ? ['right', 'left'] : ['left', 'right'];
  return [
    `The ${label} is angled, not square to the camera: its ${tallerSide} edge (y ${taller.top}-${taller.bottom}%) is taller than its ${shorterSide} edge (y ${shorter.top}-${shorter.bottom}%). Keep this taper; do not straighten it into a frontal wall.`,
  ];
}

function wallHeightLock(label: string, left: Edge, right: Edge): string {
  return `Wall height lock: the ${label}'s top edge (ceiling line) runs from (${left.x},${left.top}) to (${right.x},${right.top}) and its bottom edge from (${left.x},${left.bottom}) to (${right.x},${right.bottom}); keep every wall exactly this tall. Do not raise the ceiling or make the room taller to fit a recessed ceiling, cove lighting, or curtain box; build those inside the existing ceiling area.`;
}

export function buildBaseLines(texts: readonly (string | null | undefined | false)[]): string[] {
  const base =
    'Base: source_image (the 3D room view). Preserve this exact source layout; all design instructions must fit this camera view and geometry.';
  return [base, ...texts].flatMap((text) => (text ? [`- ${text.replace(/\s+/g, ' ').trim()}`] : []));
}

function surfaceLine(entry: SurfaceEntry, layout: SurfaceLayout | undefined, isOnBoard: boolean): string | null {
  const { surfaceId, materialSelection, description, color } = entry;
  const paint = paintOf(entry);
  const material = materialSelection
    ? [
        materialSelection.name && `"${materialSelection.name}"`,
        isOnBoard ? `as shown under "${SURFACE_LABELS[surfaceId]}" on the material board` : 'as shown in source_image',
      ]
        .filter(Boolean)
        .join(', ')
    : paint && `${paint.english} (${color})`;
  const words = [material, description.trim()].filter(Boolean).join('. ');
  return words ? `${SURFACE_LABELS[surfaceId]}: ${words}. ${layout?.targetText ?? ''}`.trim() : null;
}

export function buildFurnitureLine(
  mockups: readonly Mockup[],
  { furniture }: Pick<ConceptBrief, 'furniture'>,
  numbers: ReadonlyMap<string, number> = new Map(),
): string {
  if (!mockups.length) return '';
  const isSpecial = mockups.some(({ kind }) => furnitureKind(kind).blocks || furnitureKind(kind).hangs);
  const start = isSpecial
    ? 'Furniture, one item for each blocked-in volume (a set is one piece on each of its blocks, a pendant lamp hangs from the ceiling)'
    : 'Furniture, one piece standing exactly on each blocked-in volume';
  const phrases = mockups.map(({ kind, itemId }) => {
    const name = furniture.find((item) => item.itemId === itemId)?.name;
    const number = itemId && numbers.get(itemId);
    const look = number ? `number ${number} on the furniture board` : name && `"${name}"`;
    return look ? `${furnitureKind(kind).english} (${look})` : furnitureKind(kind).english;
  });
  return `${start}: ${phrases.join(', ')}. Nothing else stands on the floor. Apart from what the wall lines below describe, the walls are bare, smooth and unbroken from corner to corner.`;
}
