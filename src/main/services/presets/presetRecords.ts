/** Validates the records of the preset catalog. An answer with a missing or additional key is rejected as a whole. */
import { z } from 'zod';
import { codedError } from '../../../shared/errors/codedError.ts';
import type {
  PresetCategory,
  PresetDetail,
  PresetSummary,
  Translations,
} from '../../../shared/presets/presetCatalog.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { anyValue, uuid } from '../../../shared/records/shapes.ts';

/** Empty texts and unknown languages are removed. */
const translations = z
  .record(z.string(), z.unknown())
  .transform((texts): Translations | null => {
    const [ko, en] = [textOf(texts.ko), textOf(texts.en)];
    // For example, { ko: 'A', en: ' ', fr: 'x' } becomes { ko: 'A' }. If neither language has a
    // text, the result is null, not an empty object.
    return ko || en ? Object.freeze({ ...(ko && { ko }), ...(en && { en }) }) : null;
  })
  .nullable();

const type = z.union([z.literal(1), z.literal(2), z.literal(3)]);
const text = z.string().nullable();

/**
 * Renames the two snake_case fields to camelCase; withSnakeCase then adds the old names again, so
 * readers find both.
 */
export const category = z
  .strictObject({
    id: uuid,
    type,
    name: z.string(),
    name_i18n: translations,
    domain: anyValue,
    sort_order: z.int(),
  })
  .transform(
    ({ name_i18n: nameI18n, sort_order: sortOrder, ...record }): PresetCategory =>
      withSnakeCase({ ...record, nameI18n, sortOrder }),
  );

/**
 * The fields that a summary and a detail have in common. An inactive preset does not match the
 * literal true and so fails the answer that contains it.
 */
const SUMMARY = {
  id: uuid,
  type,
  category_id: uuid,
  title: z.string(),
  title_i18n: translations,
  sort_order: z.int(),
  is_active: z.literal(true),
  category,
  source_preview_url: text,
  preview_url: text,
  preview_r2_key: text,
  preview_asset_id: text,
  end_preview_url: text,
  end_preview_r2_key: text,
  end_preview_asset_id: text,
};

type SummaryRecord = z.output<z.ZodObject<typeof SUMMARY>>;

/**
 * A preset names its category twice, as an id and as an embedded record, and both must agree.
 */
const isOfItsCategory = ({ category_id, category: { id } }: SummaryRecord) => category_id === id;

export const summary = z
  .strictObject(SUMMARY)
  .refine(isOfItsCategory)
  .transform((record) => withSnakeCase(summaryOf(record)));

/**
 * A detail is a summary with more fields, and its prompt must contain more than white space. The
 * summary is spread first, so the asset ids of the record replace the sourceAssetId and
 * resultAssetId that summaryOf filled with preview addresses, even when they are null.
 */
export const detail = z
  .strictObject({
    ...SUMMARY,
    description: text,
    description_i18n: translations,
    prompt_text: z.string().refine((words) => words.trim() !== ''),
    prompt_note: text,
    prompt_note_i18n: translations,
    source_asset_id: text,
    result_asset_id: text,
    end_asset_id: text,
    end_url: text,
    recommended_model: text,
    created_at: z.string(),
    updated_at: z.string(),
  })
  .refine(isOfItsCategory)
  .transform(
    (record): PresetDetail =>
      withSnakeCase({
        ...summaryOf(record),
        description: record.description,
        descriptionI18n: record.description_i18n,
        promptText: record.prompt_text,
        promptNote: record.prompt_note,
        promptNoteI18n: record.prompt_note_i18n,
        sourceAssetId: record.source_asset_id,
        resultAssetId: record.result_asset_id,
        endAssetId: record.end_asset_id,
        endUrl: record.end_url,
        recommendedModel: record.recommended_model,
        createdAt: record.created_at,
        updatedAt: record.updated_at,
      }),
  );

function summaryOf(record: SummaryRecord): PresetSummary {
  const source = textOf(record.source_preview_url);
  // The given URL takes precedence. A blank one counts as missing, and then the address is built
  // from the storage key.
  const preview = textOf(record.preview_url) || storedMediaAddress(record.preview_r2_key);
  const end = textOf(record.end_preview_url) || storedMediaAddress(record.end_preview_r2_key);
  // Fields of a missing image are left out entirely instead of being set to null. If there is a
  // preview, its address also serves as resultAssetId, and an empty asset id becomes null.
  return {
    id: record.id,
    type: record.type,
    categoryId: record.category_id,
    title: record.title,
    titleI18n: record.title_i18n,
    sortOrder: record.sort_order,
    isActive: true,
    category: record.category,
    ...(source && { sourceAssetId: source }),
    ...(preview && {
      previewAssetId: record.preview_asset_id || null,
      previewUrl: preview,
      resultAssetId: preview,
    }),
    ...(end && { endPreviewAssetId: record.end_preview_asset_id || null, endPreviewUrl: end }),
  };
}

/** Adds every field with its snake_case name as well, which saved recipes and other readers use. */
function withSnakeCase<Fields extends object>(fields: Fields): Fields {
  // Puts an underscore before each capital and lowers it: sortOrder gives sort_order, and nameI18n
  // gives name_i18n. A name without capitals stays the same and produces no second key.
  const snake = Object.entries(fields).map(([name, value]) => [
    name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`),
    value,
  ]);
  // The freeze covers only this object; nested values have to be frozen where they are made.
  return Object.freeze({ ...Object.fromEntries(snake), ...fields });
}

/** Returns the public URL of a stored object. */
function storedMediaAddress(key: string | null): string {
  // The setting is read at each call. Slashes at its end are removed, so that the join below puts
  // exactly one between base and key.
  const base = textOf(process.env.R2_PUBLIC_URL_BASE).replace(/\/+$/, '');
  // Without a base or a key the result is empty, which summaryOf treats as no image.
  return base && textOf(key) ? `${base}/${textOf(key)}` : '';
}

/**
 * Returns the transformed data, not the raw answer. The caller picks the error code, and the
 * details of the mismatch are kept as the cause.
 */
export function readAnswer<Answer>(shape: z.ZodType<Answer>, answer: unknown, code: string): Answer {
  const read = shape.safeParse(answer);
  if (!read.success) throw codedError(code, { cause: read.error });
  return read.data;
}
