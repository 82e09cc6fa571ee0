/** Describes the room to the image model. The geometry is given in numbers, so that the model doesn't change it. */
import type { Size } from '../../../../shared/board/model.ts';
import { furnitureKind } from '../furniture/kinds.ts';
import { mockupTags, OWN_PHOTO_TAG } from '../furniture/tags.ts';
import type { CameraControls } from '../room/camera.ts';
import type { Polygon, SurfacePolygons } from '../room/capture.ts';
import { type Domain, SURFACE_IDS, type SurfaceId } from '../room/roomShape.ts';
import { LIGHTING_TEXTS, SPACE_TYPES } from './choices.ts';
import { type ConceptBrief, paintOf, type SurfaceEntry } from './conceptBrief.ts';

export const SURFACE_LABELS: Readonly<Record<Domain, Readonly<Record<SurfaceId, string>>>> = {
  interior: {
    frontWall: 'front wall',
    leftWall: 'left wall',
    rightWall: 'right wall',
    ceiling: 'ceiling',
    floor: 'floor',
  },
  architecture: {
    frontWall: 'front facade',
    leftWall: 'left facade',
    rightWall: 'right facade',
    ceiling: 'roof',
    floor: 'ground',
  },
};

export const OWN_PHOTO_LABEL = 'own photo';
export const STRUCTURE_LABELS = { depth: 'structure_lock_depth', edges: 'structure_lock_edges' };

export interface SurfaceLayout {
  label: string;
  screenRegion: string;
  sourceLayoutText: string;
  targetText: string;
  /** The outline of the surface, in percent of the picture. */
  outline: Polygon;
}

export interface AssembledPrompt {
  brief: ConceptBrief;
  captureSize: Size;
  surfacePolygons: SurfacePolygons;
  /** The numbers of the items in the reference picture of the furniture, if there is one. */
  furnitureNumbers?: ReadonlyMap<string, number>;
  /** The surfaces in the reference picture of the materials. */
  boardSurfaces?: readonly SurfaceId[];
  /** True if the depth and the edges of the view are sent as well. */
  isLocked?: boolean;
}

export function assembleConceptPrompt({
  brief,
  captureSize,
  surfacePolygons,
  furnitureNumbers = new Map(),
  boardSurfaces = [],
  isLocked = false,
}: AssembledPrompt): { positivePrompt: string } {
  const { domain, style, lightingPreset, surfaces, notes, openings } = brief;
  const layouts = buildSurfaceLayouts(domain, surfacePolygons, captureSize);
  const subject =
    domain === 'interior' ? 'interior photograph of the finished room' : 'photograph of the finished building';
  const doors = openings.length > 0 && 'Windows and doors stay exactly where source_image shows them.';
  const lines = [
    `Turn source_image into a photorealistic ${subject}.`,
    ...buildBaseLines(domain, [
      style?.promptText && `Style: ${style.promptText}`,
      `Lighting: ${LIGHTING_TEXTS[domain][lightingPreset]}`,
    ]),
    buildSpaceLine(brief),
    brief.designReference &&
      'Design reference: take the materials, colors and mood of the picture "design reference", but none of its geometry or furniture.',
    `Camera: ${[describeCameraAim(brief.cameraControls), describePerspective(domain, surfacePolygons)].filter(Boolean).join('; ')}.`,
    ...buildPlaneCornerLines(domain, layouts),
    isLocked &&
      `Structure lock: "${STRUCTURE_LABELS.depth}" shows how far away everything in source_image is (white is near), and "${STRUCTURE_LABELS.edges}" where its edges are. Keep both; never draw them.`,
    doors,
    buildFurnitureLine(brief, furnitureNumbers),
    ...SURFACE_IDS.flatMap((id) => surfaceLine(domain, surfaces[id], layouts[id], boardSurfaces.includes(id)) ?? []),
    notes.trim() && `Additional wishes: ${notes.trim()}`,
  ];
  return { positivePrompt: lines.filter(Boolean).join('\n') };
}

export function buildSpaceLine({
  domain,
  spaceType,
  spaceTypeDetail,
  dimensions,
}: Pick<ConceptBrief, 'domain' | 'spaceType' | 'spaceTypeDetail' | 'dimensions'>): string {
  const detail = spaceTypeDetail.replace(/\s+/g, ' ').trim();
  const anyType = domain === 'interior' ? 'interior room' : 'architectural exterior concept';
  const type = [(spaceType && SPACE_TYPES[domain][spaceType]) || anyType, detail].filter(Boolean).join(' - ');
  const meters = (length: number) => `${Number(length.toFixed(2))} m`;
  const { widthM, depthM, heightM } = dimensions;
  const article = /^[aeiou]/i.test(type) ? 'an' : 'a';
  if (domain === 'architecture') {
    return `The project is ${article} ${type} with approximate envelope dimensions of ${meters(widthM)} width, ${meters(depthM)} depth, and ${meters(heightM)} height.`;
  }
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

function describePerspective(domain: Domain, polygons: SurfacePolygons): string {
  if (domain === 'interior') return describeRoomPerspective(polygons);
  const sides = [polygons.leftWall && 'left', polygons.rightWall && 'right'].filter(Boolean).join(' and ');
  return sides
    ? `two-point corner perspective with the front facade and the ${sides} facade of the building visible`
    : 'one-point perspective of the front facade with the source_image camera angle preserved';
}

export function buildSurfaceLayouts(
  domain: Domain,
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
    const label = SURFACE_LABELS[domain][id];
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

export function buildPlaneCornerLines(domain: Domain, layouts: Partial<Record<SurfaceId, SurfaceLayout>>): string[] {
  const faces = SURFACE_IDS.flatMap((id) => {
    const { label, outline = [] } = layouts[id] ?? {};
    return outline.length < 3 ? [] : [`${label} ${outline.map(([x, y]) => `(${x},${y})`).join(' ')}`];
  });
  if (!faces.length) return [];
  const corners = `Exact source plane corners (x%, y% of the image; every corner and edge line must stay at these positions): ${faces.join('; ')}.`;
  const front = layouts.frontWall;
  const [left, right] = [front && edgeOf(front.outline, Math.min), front && edgeOf(front.outline, Math.max)];
  if (!front || !left || !right) return [corners];
  return [corners, ...taperLine(front.label, left, right), wallHeightLock(domain, front.label, left, right)];
}

function edgeOf(outline: Polygon, furthest: (...values: number[]) => number): Edge | null {
  const x = furthest(...outline.map(([at]) => at));
  const ys = outline.filter(([at]) => Math.abs(at - x) < 0.2).map(([, y]) => y);
  const [top, bottom] = [Math.min(...ys), Math.max(...ys)];
  return bottom > top ? { x, top, bottom } : null;
}

function taperLine(label: string, left: Edge, right: Edge): string[] {
  const [leftHeight, rightHeight] = [left.bottom - left.top, right.bottom - right.top];
  // The tolerance absorbs rounding errors, so that a ratio of exactly 1.1 counts as angled.
  if (Math.max(leftHeight, rightHeight) < 1.1 * Math.min(leftHeight, rightHeight) - 1e-9) return [];
  const isRight = rightHeight > leftHeight;
  const [taller, shorter] = isRight ? [right, left] : [left, right];
  const [tallerSide, shorterSide] = isRight ? ['right', 'left'] : ['left', 'right'];
  return [
    `The ${label} is angled, not square to the camera: its ${tallerSide} edge (y ${taller.top}-${taller.bottom}%) is taller than its ${shorterSide} edge (y ${shorter.top}-${shorter.bottom}%). Keep this taper; do not straighten it into a frontal wall.`,
  ];
}

function wallHeightLock(domain: Domain, label: string, left: Edge, right: Edge): string {
  if (domain === 'architecture') {
    return `Height lock: the ${label}'s top edge (roof line) runs from (${left.x},${left.top}) to (${right.x},${right.top}) and its bottom edge from (${left.x},${left.bottom}) to (${right.x},${right.bottom}); keep the building exactly this tall, with the same number of floors.`;
  }
  return `Wall height lock: the ${label}'s top edge (ceiling line) runs from (${left.x},${left.top}) to (${right.x},${right.top}) and its bottom edge from (${left.x},${left.bottom}) to (${right.x},${right.bottom}); keep every wall exactly this tall. Do not raise the ceiling or make the room taller to fit a recessed ceiling, cove lighting, or curtain box; build those inside the existing ceiling area.`;
}

export function buildBaseLines(domain: Domain, texts: readonly (string | null | undefined | false)[]): string[] {
  const source = `source_image (the 3D ${domain === 'interior' ? 'room' : 'architectural'} view)`;
  const base = `Base: ${source}. Preserve this exact source layout; all design instructions must fit this camera view and geometry.`;
  return [base, ...texts].flatMap((text) => (text ? [`- ${text.replace(/\s+/g, ' ').trim()}`] : []));
}

function surfaceLine(
  domain: Domain,
  entry: SurfaceEntry,
  layout: SurfaceLayout | undefined,
  isOnBoard: boolean,
): string | null {
  const { surfaceId, materialSelection, description, color } = entry;
  const paint = paintOf(domain, entry);
  const label = SURFACE_LABELS[domain][surfaceId];
  const onBoard = isOnBoard && `as shown under "${label}" on the material board`;
  const material = materialSelection
    ? [materialSelection.name && `"${materialSelection.name}"`, onBoard || 'as shown in source_image']
        .filter(Boolean)
        .join(', ')
    : onBoard || (paint && `${paint.english} (${color})`);
  const words = [material, description.trim()].filter(Boolean).join('. ');
  return words ? `${label}: ${words}. ${layout?.targetText ?? ''}`.trim() : null;
}

export function buildFurnitureLine(
  { furniture, furnitureMockups, ownPhoto }: Pick<ConceptBrief, 'furniture' | 'furnitureMockups' | 'ownPhoto'>,
  numbers: ReadonlyMap<string, number> = new Map(),
): string {
  if (!furnitureMockups.length) return '';
  const isSpecial = furnitureMockups.some(({ kind }) => furnitureKind(kind).blocks || furnitureKind(kind).hangs);
  const start = isSpecial
    ? 'Furniture, one item for each blocked-in volume (a set is one piece on each of its blocks, a pendant lamp hangs from the ceiling)'
    : 'Furniture, one piece standing exactly on each blocked-in volume';
  const phrases = furnitureMockups.map((mockup) => {
    const { kind, itemId } = mockup;
    const name = furniture.find((item) => item.itemId === itemId)?.name;
    const number = itemId && numbers.get(itemId);
    const isOwn = mockup.ownPhoto && ownPhoto;
    const own = isOwn && `as the picture "${OWN_PHOTO_LABEL}" shows it, labeled ${OWN_PHOTO_TAG}`;
    const look = own || (number ? `number ${number} on the furniture board` : name && `"${name}"`);
    return look ? `${furnitureKind(kind).english} (${look})` : furnitureKind(kind).english;
  });
  const labels = mockupTags({ furniture, furnitureMockups, ownPhoto }).size
    ? ' The small round labels on the furniture in source_image only name these pieces: leave them out of the photograph.'
    : '';
  return `${start}: ${phrases.join(', ')}. Nothing else stands on the floor. Apart from what the wall lines below describe, the walls are bare, smooth and unbroken from corner to corner.${labels}`;
}
