/**
 * Returns the product name of an image generation and its history category. Both come from the stored fields. Saved
 * labels are used only for older Focus & Extend results, which have no stored mode.
 */

import { compactTextOf, type LooseRecord, recordOf, textOf } from '../records/looseValues.ts';
import { getFeatureBaseName, getProductName, type ProductKey, productForFeatureDomain } from './featureNameRegistry.ts';
import type { ImageEditFeature } from './imageEditFeaturePolicy.ts';

export interface GenerationName {
  /** Null for an interior or architecture edit with an unknown domain. */
  productKey: ProductKey | null;
  name: string;
  category: string;
}

export const HISTORY_CATEGORY_BY_PRODUCT: Readonly<Partial<Record<ProductKey, string>>> = Object.freeze({
  interiorEdit: 'IMG2IMG',
  archEdit: 'IMG2IMG',
  adjust: 'ADJUST',
  focusExtend: 'FOCUS_EXTEND',
  imgEdit: 'IMG_EDIT',
  interiorGenerate: 'CONCEPT_TO_IMAGE',
  archGenerate: 'CONCEPT_TO_IMAGE',
  interiorPreset: 'IMG2STYLE',
  archPreset: 'IMG2STYLE',
  selectAndChange: 'MATERIAL_VISUALIZER',
  imgCreate: 'TEXT_TO_IMAGE',
});

const FEATURES_BY_TYPE: ReadonlyMap<string, ImageEditFeature> = new Map([
  ['IMG2IMG', 'detail-edit'],
  ['IMG2STYLE', 'img2style'],
  ['CONCEPT_TO_IMAGE', 'conceptToImage'],
  ['TEXT_TO_IMAGE', 'textToImage'],
  ['CREATION', 'textToImage'],
  ['IMG_EDIT', 'imgEdit'],
  ['MATERIAL_VISUALIZER', 'material-visualizer'],
]);

const FEATURES_BY_WORD: ReadonlyMap<string, ImageEditFeature> = new Map([
  ['detailedit', 'detail-edit'],
  ['detaileditor', 'detail-edit'],
  ['imageeditor', 'detail-edit'],
  ['imgedit', 'imgEdit'],
  ['imageedit', 'imgEdit'],
  ['img2style', 'img2style'],
  ['stylerender', 'img2style'],
  ['imagestylizer', 'img2style'],
  ['concepttoimage', 'conceptToImage'],
  ['concept2img', 'conceptToImage'],
  ['conceptgenerator', 'conceptToImage'],
  ['texttoimage', 'textToImage'],
  ['txt2img', 'textToImage'],
  ['materialvisualizer', 'material-visualizer'],
]);

const DOMAINS_BY_WORD = new Map([
  ['interior', 'interior'],
  ['architecture', 'architecture'],
  ['architectural', 'architecture'],
  ['exterior', 'architecture'],
]);

const LABEL_FIELDS = [
  'publicLabel',
  'public_label',
  'displayLabel',
  'display_label',
  'engineLabel',
  'engine_label',
  'engineName',
  'engine_name',
];

/** Returns null if the record isn't an image generation; the caller then keeps its own label. */
export function resolveGenerationName(generation: unknown): GenerationName | null {
  const record = recordOf(generation);
  const feature = readImageFeature(record);
  if (!feature) return null;
  const productKey = productOf(record, feature);
  const category = productKey ? HISTORY_CATEGORY_BY_PRODUCT[productKey] : CATEGORIES_WITHOUT_DOMAIN.get(feature);
  const name = productKey ? getProductName(productKey) : getFeatureBaseName(feature);
  return name && category ? { productKey, name, category } : null;
}

const CATEGORIES_WITHOUT_DOMAIN: ReadonlyMap<ImageEditFeature, string> = new Map([
  ['detail-edit', 'IMG2IMG'],
  ['conceptToImage', 'CONCEPT_TO_IMAGE'],
  ['img2style', 'IMG2STYLE'],
]);

function productOf(record: LooseRecord, feature: ImageEditFeature): ProductKey | null {
  if (feature === 'detail-edit' && readAdjustRealismVersion(record)) return 'adjust';
  if (feature === 'imgEdit' && (readFocusExtendMode(record) || looksLikeFocusExtendLabel(record))) return 'focusExtend';
  return productForFeatureDomain(feature, readImageEditDomain(record));
}

/** Returns 1 for an Adjust render, otherwise null. Only the first field with a version counts. */
export function readAdjustRealismVersion(generation: unknown): 1 | null {
  const record = recordOf(generation);
  const { policies } = recordParts(record);
  const versions = [record.adjustRealismVersion, ...policies.map((policy) => recordOf(policy.adjustRealism).version)];
  const version = versions.find((candidate) => candidate !== undefined && candidate !== null);
  return version === 1 || version === '1' ? 1 : null;
}

/** Returns the mode, or null if there is none. Only the first field with a mode counts. */
export function readFocusExtendMode(generation: unknown): 'focus' | 'extend' | null {
  const record = recordOf(generation);
  const { policies, edits } = recordParts(record);
  const mode = [record, ...edits, ...policies].map(({ focusExtendMode }) => focusExtendMode).find(textOf);
  return mode === 'focus' || mode === 'extend' ? mode : null;
}

/** Detects older results, which have no stored mode, by their first label. */
export function looksLikeFocusExtendLabel(generation: unknown): boolean {
  const record = recordOf(generation);
  return /focus\s*&?\s*extend/i.test(textOf(LABEL_FIELDS.map((field) => record[field]).find(textOf)));
}

/** A stored feature takes precedence over the type. Returns null if the type isn't an image generation. */
export function readImageFeature(record: LooseRecord): ImageEditFeature | null {
  const type = textOf(record.type).toUpperCase();
  if (type && !FEATURES_BY_TYPE.has(type)) return null;
  const { options, policies, edits } = recordParts(record);
  const named = firstKnown(FEATURES_BY_WORD, [
    record.historyFeature,
    record.history_feature,
    record.imageEditFeature,
    record.image_edit_feature,
    record.feature,
    options.feature,
    options.imageEditFeature,
    ...policies.flatMap((policy) => [policy.feature, policy.imageEditFeature]),
    ...edits.map((edit) => edit.feature),
  ]);
  return named ?? FEATURES_BY_TYPE.get(type) ?? null;
}

export function readImageEditDomain(record: LooseRecord): string | null {
  const { options, policies, edits } = recordParts(record);
  return firstKnown(DOMAINS_BY_WORD, [
    record.imageEditDomain,
    record.image_edit_domain,
    record.detailEditVariant,
    record.detail_edit_variant,
    ...[options, ...policies, ...edits].flatMap((part) => [part.imageEditDomain, part.detailEditVariant, part.domain]),
  ]);
}

function firstKnown<Known>(words: ReadonlyMap<string, Known>, candidates: readonly unknown[]): Known | null {
  const word = candidates.map(compactTextOf).find((candidate) => words.has(candidate));
  return (word && words.get(word)) || null;
}

/** History entries and team receipts store the recipe in `options`; board nodes store it next to their other data. */
function recordParts(record: LooseRecord) {
  const options = recordOf(record.options);
  return {
    options,
    policies: [options.requestPolicy, record.requestPolicy].map(recordOf),
    edits: [options.img2imgEdit, recordOf(options.providerOutput).img2imgEdit, record.img2imgEdit].map(recordOf),
  };
}
