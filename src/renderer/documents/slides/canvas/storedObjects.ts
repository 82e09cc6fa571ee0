/**
 * Converts objects between their stored form and the canvas. Stored objects contain no pixels: images refer to a file
 * of the document.
 */
import { type FabricObject, Group, Rect, util } from 'fabric';
import { normalizeTable } from '../../../../shared/board/table/tableModel.ts';
import { DRAWING_IMAGE_TYPE } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import { figureAddress } from '../../../../shared/drawing/figures.ts';
import { isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { stampLookOf } from '../objects/figureStamps.ts';
import { createTableObject, TABLE_BORDER } from '../objects/table.ts';
import { applyControls } from './controls.ts';
import { clipPathOf } from './imageMask.ts';
import { type MarkupFields, newObjectId, unusedFieldsOf } from './markupObject.ts';
import './smallerCopies.ts';

/** Returns a URL for the image, or null if its file cannot be read. */
export type MediaAddress = (mediaId: string) => Promise<string | null>;

/** The names of types in stored documents, by the class names of the canvas library. */
const STORED_TYPES: Readonly<Record<string, string>> = { IText: 'i-text', Image: DRAWING_IMAGE_TYPE };
const PLACE_KEYS = [
  'id',
  'left',
  'top',
  'scaleX',
  'scaleY',
  'angle',
  'originX',
  'originY',
  'flipX',
  'flipY',
  'sornLocked',
];
/** The fields of a table that are stored. Its cells are drawn again from the model. */
const TABLE_KEYS = [...PLACE_KEYS, 'type', 'sornTool', 'sornTable', 'opacity', 'visible'];

export async function createStoredObjects(
  stored: readonly LooseRecord[],
  mediaAddress: MediaAddress,
): Promise<FabricObject[]> {
  return Promise.all(stored.map((record) => createStoredObject(record, mediaAddress)));
}

/** An object that cannot be drawn is shown as an outline, and stored again unchanged. */
async function createStoredObject(record: LooseRecord, mediaAddress: MediaAddress): Promise<FabricObject> {
  const object = await drawnObject(record, mediaAddress).catch((error: unknown) => {
    console.warn('[slides] an object cannot be drawn:', error);
    return null;
  });
  const shown = object ?? keptObject(record);
  shown.id ??= newObjectId();
  const sornExtra = unusedFieldsOf(record);
  if (sornExtra) shown.set({ sornExtra });
  applyControls(shown);
  return shown;
}

async function drawnObject(record: LooseRecord, mediaAddress: MediaAddress): Promise<FabricObject | null> {
  if (isRecord(record.sornTable)) {
    const { left, top, scaleX, scaleY, angle, originX, originY, id, sornLocked } = withOrigin(record);
    const table = createTableObject(normalizeTable(record.sornTable), {
      ...(typeof record.width === 'number' && { width: record.width }),
      ...(typeof record.height === 'number' && { height: record.height }),
    });
    table.set({ originX, originY, left, top, scaleX: scaleX ?? 1, scaleY: scaleY ?? 1, angle: angle ?? 0 });
    table.set({ id, sornLocked, visible: record.visible !== false });
    if (typeof record.opacity === 'number') table.set({ opacity: record.opacity });
    return table;
  }
  const ready = await withPictures(record, mediaAddress);
  if (!ready) return null;
  const [object] = await util.enlivenObjects<FabricObject>([ready]);
  return object ?? null;
}

/** Figures are stored without their picture, and drawn again from their look. */
const STAMP_TYPE = 'sorn-stamp-image';

/** Returns null if the file of an image is missing. */
async function withPictures(record: LooseRecord, mediaAddress: MediaAddress): Promise<LooseRecord | null> {
  const { type, sornDrawingMediaId, objects } = record;
  if (type === STAMP_TYPE) {
    const look = stampLookOf(record);
    return look && { ...withOrigin(record), type: 'image', src: figureAddress(look) };
  }
  if (type === DRAWING_IMAGE_TYPE) {
    const src = await mediaAddress(String(sornDrawingMediaId));
    return src ? { ...withOrigin(record), type: 'image', src, clipPath: clipPathOf(record)?.toObject() } : null;
  }
  if (!Array.isArray(objects)) return withOrigin(record);
  const members = await Promise.all(
    objects
      .filter(isRecord)
      .map((member) => withPictures({ ...member, sornExtra: unusedFieldsOf(member) }, mediaAddress)),
  );
  return members.includes(null) ? null : { ...withOrigin(record), objects: members };
}

/** Stored objects without an origin are positioned by their top left corner. */
function withOrigin(record: LooseRecord): LooseRecord {
  return { originX: 'left', originY: 'top', ...record };
}

function keptObject(record: LooseRecord): FabricObject {
  const { left, top, width, height, scaleX, scaleY, angle, originX, originY } = withOrigin(record);
  const numberOr = (value: unknown, other: number) =>
    typeof value === 'number' && Number.isFinite(value) ? value : other;
  return new Rect({
    ...({ left: numberOr(left, 0), top: numberOr(top, 0), originX, originY } as object),
    width: numberOr(width, 240),
    height: numberOr(height, 160),
    scaleX: numberOr(scaleX, 1),
    scaleY: numberOr(scaleY, 1),
    angle: numberOr(angle, 0),
    fill: 'rgba(140,140,140,0.12)',
    stroke: '#8c8c8c',
    strokeWidth: 2,
    strokeDashArray: [8, 6],
    strokeUniform: true,
    sornKept: record,
    ...(typeof record.id === 'string' && { id: record.id }),
  });
}

/** Returns null for objects that are never stored. */
export function storedObject(written: unknown): LooseRecord | null {
  const record = recordOf(written);
  if (isRecord(record.sornKept)) return { ...record.sornKept, ...pick(record, PLACE_KEYS) };
  if (isRecord(record.sornTable)) {
    const [width, height] = [Number(record.width) - TABLE_BORDER, Number(record.height) - TABLE_BORDER];
    return { ...pick(record, TABLE_KEYS), ...recordOf(record.sornExtra), type: 'table', width, height };
  }
  const { type, src: _src, crossOrigin: _origin, filters: _filters, version: _version, ...kept } = record;
  const { sornExtra, clipPath, ...fields } = kept;
  if (type === 'Image' && fields.stampType) return { ...fields, ...recordOf(sornExtra), type: STAMP_TYPE };
  if (type === 'Image' && !fields.sornDrawingMediaId) return null;
  const members = Array.isArray(fields.objects) && {
    objects: fields.objects.map(storedObject).filter((member) => member !== null),
  };
  return {
    ...fields,
    ...recordOf(sornExtra),
    ...members,
    // That of an image is created from `sornImageMask`.
    ...(clipPath !== undefined && type !== 'Image' && { clipPath }),
    type: STORED_TYPES[String(type)] ?? String(type).toLowerCase(),
  };
}

/** Returns the stored form of a group. `members` are stored objects without images, with their places on the page. */
export async function storedGroup(members: readonly LooseRecord[], fields: MarkupFields): Promise<LooseRecord | null> {
  // The canvas library has to measure the texts, because they determine the size of the group.
  const objects = await createStoredObjects(members, () => Promise.resolve(null));
  return storedObject(new Group(objects, { ...fields, sornTool: 'object-group' }).toObject());
}

function pick(record: LooseRecord, keys: readonly string[]): LooseRecord {
  return Object.fromEntries(keys.filter((key) => record[key] !== undefined).map((key) => [key, record[key]]));
}
