/** Validates the catalog rows from the server. One invalid row rejects the whole answer. */
import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import {
  CROP_FACES,
  type DesignReference,
  type OnlineLibraryFolder,
  type OnlineLibraryItem,
  type OnlineLibraryListItem,
  RECIPE_FACES,
} from '../../../../shared/library/online/onlineRecords.ts';
import { hasExactKeys, isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { uuid } from '../../../../shared/records/shapes.ts';

/**
 * The full set of columns: a folder row with one more or one fewer is rejected.
 */
const FOLDER_FIELDS = ['id', 'parent_id', 'name', 'sort_order', 'created_at', 'updated_at'];
const ITEM_SUMMARY_FIELDS = [
  ...['id', 'folder_id', 'name', 'thumbnail_url', 'file_type', 'file_size_bytes', 'brand_name', 'product_name'],
  ...['unit', 'price_krw', 'sort_order', 'status', 'copy_count', 'download_count', 'created_at', 'updated_at'],
];
/**
 * A detail row has all columns of a list row and five more.
 */
const ITEM_DETAIL_FIELDS = [
  ...[...ITEM_SUMMARY_FIELDS, 'description', 'file_url', 'contact_name', 'contact_info', 'tags'],
];
/**
 * These columns come together: a row with size_width_mm must have all four.
 */
const SIZE_FIELDS = ['size_width_mm', 'size_height_mm', 'size_basis', 'finish'];
/**
 * Optional columns, accepted as a complete pair or not at all.
 */
const METADATA_FIELDS = { items: ['tags', 'folder_name'], detail: ['source_provider', 'source_license'] };

/**
 * Checks values, not the set of columns. The loose object lets other keys pass because
 * normalizeItemRow compares the keys itself. A status other than "published" makes the row
 * invalid.
 */
const itemFields = z.looseObject({
  id: uuid,
  folder_id: uuid.nullable(),
  status: z.literal('published'),
  name: z.string(),
  thumbnail_url: z.string(),
  tags: z.array(z.string()).optional(),
  source_tags: z
    .array(
      z
        .string()
        .max(64)
        .regex(/^[a-z0-9][a-z0-9 _-]*$/),
    )
    .max(64)
    .optional(),
});
/**
 * Above 0, at most 100,000, and with no more than two decimals. 12.34 becomes 1234 and then 12.34
 * again, so it passes. 12.346 is rounded to 1235 and gives 12.35, so it fails.
 */
const millimeters = z
  .number()
  .positive()
  .max(100_000)
  .refine((length) => Math.round(length * 100) / 100 === length);
const finish = z.enum(['matte', 'satin', 'glossy']).nullable();
/**
 * Width, height and basis are either all null or all set, so a width without a height is rejected.
 * The finish is independent of them and may be set in both cases.
 */
const physicalSize = z.union([
  z.looseObject({ size_width_mm: z.null(), size_height_mm: z.null(), size_basis: z.null(), finish }),
  z.looseObject({
    size_width_mm: millimeters,
    size_height_mm: millimeters,
    size_basis: z.enum(['single_tile', 'texture_repeat']),
    finish,
  }),
]);

export function folderRowToEntry(row: unknown): OnlineLibraryFolder {
  const code = 'online_library_folders_response_invalid';
  const isSound =
    isRecord(row) &&
    hasExactKeys(row, FOLDER_FIELDS) &&
    uuid.safeParse(row.id).success &&
    uuid.nullable().safeParse(row.parent_id).success &&
    typeof row.name === 'string' &&
    row.name.trim() !== '';
  // A sort_order that is not a whole number is reported later by safeInteger, under its own code.
  if (!isSound) throw codedError(code);
  return {
    id: row.id as string,
    parentId: row.parent_id as string | null,
    name: row.name as string,
    sortOrder: safeInteger(row.sort_order),
    createdAt: row.created_at as string,
    updatedAt: row.updated_at as string,
  };
}

/**
 * Missing tags become empty lists, so that callers can loop over them without a check. An empty
 * folder name becomes null.
 */
export function itemRowToListEntry(row: unknown): OnlineLibraryListItem {
  const item = normalizeItemRow(row, 'items');
  return {
    sourceTags: (item.source_tags ?? []) as string[],
    tags: (item.tags ?? []) as string[],
    folderName: (item.folder_name || null) as string | null,
    ...commonFields(item),
  };
}

/**
 * The key sourceMetadata exists just when the row has a design_reference, and its value may be
 * null. The detail read tests for the key, not the value, to decide whether a cached item may be
 * shown first.
 */
export function itemRowToEntry(row: unknown): OnlineLibraryItem {
  const item = normalizeItemRow(row, 'detail');
  const text = (field: string) => (item[field] ?? null) as string | null;
  return {
    ...('design_reference' in item && { sourceMetadata: normalizeDesignReference(item.design_reference) }),
    ...commonFields(item),
    description: text('description'),
    sourceProvider: text('source_provider') || null,
    sourceLicense: text('source_license') || null,
    sourceTags: (item.source_tags ?? []) as string[],
    fileUrl: text('file_url'),
    contactName: text('contact_name'),
    contactInfo: text('contact_info'),
    tags: (item.tags ?? []) as string[],
  };
}

/**
 * Compares the columns with the sets that are allowed for this form, then checks the values, and
 * returns the row with its original names. Both row converters go through it, so they can cast the
 * fields afterwards.
 */
function normalizeItemRow(row: unknown, form: 'items' | 'detail'): LooseRecord {
  const item = recordOf(row);
  // The presence of one column decides whether its whole group is expected.
  const base = [
    ...(form === 'detail' ? ITEM_DETAIL_FIELDS : ITEM_SUMMARY_FIELDS),
    ...('size_width_mm' in item ? SIZE_FIELDS : []),
    ...(form === 'detail' && 'design_reference' in item ? ['design_reference'] : []),
  ];
  const withMetadata = [...base, ...METADATA_FIELDS[form]];
  // Three sets are allowed. For a list row these are 16 columns, 18 with the metadata pair, and 19
  // with source_tags as well. A row with sizes has four more in each case. Having source_tags
  // without the metadata pair is rejected.
  const isKnown = [base, withMetadata, [...withMetadata, 'source_tags']].some((fields) => hasExactKeys(item, fields));
  if (!isKnown || !itemFields.safeParse(item).success) throw codedError(`online_library_${form}_response_invalid`);
  // Sizes are checked separately so that a bad size gets its own error code.
  if ('size_width_mm' in item && !physicalSize.safeParse(item).success) {
    throw codedError('online_library_physical_size_response_invalid');
  }
  return item;
}

function commonFields(item: LooseRecord) {
  const text = (field: string) => (item[field] ?? null) as string | null;
  // Null is handled first, because Number(null) is 0 and an unknown price would turn into a price
  // of 0.
  const integer = (field: string) => (item[field] === null ? null : safeInteger(item[field]));
  return {
    id: item.id as string,
    folderId: text('folder_id'),
    name: item.name as string,
    thumbnailUrl: item.thumbnail_url as string,
    fileType: text('file_type'),
    fileSizeBytes: integer('file_size_bytes'),
    brandName: text('brand_name'),
    productName: text('product_name'),
    unit: text('unit'),
    priceKrw: integer('price_krw'),
    sizeWidthMm: (item.size_width_mm ?? null) as number | null,
    sizeHeightMm: (item.size_height_mm ?? null) as number | null,
    sizeBasis: text('size_basis'),
    finish: text('finish'),
    sortOrder: safeInteger(item.sort_order),
    status: item.status as string,
    copyCount: safeInteger(item.copy_count),
    downloadCount: safeInteger(item.download_count),
    createdAt: item.created_at as string,
    updatedAt: item.updated_at as string,
  };
}

/** Keeps only known fields of valid length. Returns null if none is left. */
export function normalizeDesignReference(value: unknown): DesignReference | null {
  const { recipe, surface_crops: crops } = recordOf(value);
  const faces = textsOf(recordOf(recipe).faces, RECIPE_FACES, 120);
  const english = textsOf(recordOf(recipe).faces_en, RECIPE_FACES, 120);
  const surfaces = cropsOf(recordOf(crops));
  // English recipe texts alone are not enough to keep the reference, because they are returned
  // just as an addition to faces.
  if (!faces && !surfaces) return null;
  return {
    ...(faces && { recipe: { faces, ...(english && { faces_en: english }) } }),
    ...(surfaces && { surface_crops: surfaces }),
  };
}

/**
 * Four corner points as x and y, each a fraction from 0 to 1 with both ends allowed.
 */
const quadrilateral = z.array(z.tuple([z.number().min(0).max(1), z.number().min(0).max(1)])).length(4);

/**
 * Another version or coordinate system drops all crops, since the corners could not be read as
 * fractions.
 */
function cropsOf({ version, coord, faces, text, text_en: english }: LooseRecord): DesignReference['surface_crops'] {
  if (version !== 1 || coord !== 'normalized') return undefined;
  const given = recordOf(faces);
  // A face with invalid corners is left out on its own, and the others stay.
  const kept = CROP_FACES.flatMap((face) => {
    const corners = quadrilateral.safeParse(given[face]).data;
    return corners ? [[face, corners] as const] : [];
  });
  if (!kept.length) return undefined;
  // Texts are taken for the kept faces alone, so no text refers to a face without a crop.
  const names = kept.map(([face]) => face);
  const englishTexts = textsOf(english, names, 80);
  return {
    version: 1,
    coord: 'normalized',
    faces: Object.fromEntries(kept),
    text: textsOf(text, names, 80) ?? {},
    ...(englishTexts && { text_en: englishTexts }),
  };
}

/**
 * Texts that are too long are dropped, not cut: with a limit of 120, a text of 121 characters is
 * gone. Returning null instead of an empty object lets callers leave out the field.
 */
function textsOf<Face extends string>(
  value: unknown,
  faces: readonly Face[],
  longest: number,
): Partial<Record<Face, string>> | null {
  const given = recordOf(value);
  const kept = faces.filter((face) => {
    const text = given[face];
    return typeof text === 'string' && text.trim() !== '' && text.length <= longest;
  });
  return kept.length ? (Object.fromEntries(kept.map((face) => [face, given[face]])) as never) : null;
}

/** Servers send some numbers as text. */
export function safeInteger(value: unknown): number {
  // "42" gives 42, while "abc" gives NaN and throws, as do fractions and numbers beyond the safe
  // range. Null and an empty text give 0, so callers that must tell null apart have to test for it
  // first.
  const number = Number(value);
  if (!Number.isSafeInteger(number)) throw codedError('online_library_response_invalid');
  return number;
}
