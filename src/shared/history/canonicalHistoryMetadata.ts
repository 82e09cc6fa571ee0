/**
 * Derives the nine values that are used to list, name and filter history entries. Each feature stores them in different
 * fields, which are read here in a fixed order. Missing values become null.
 */
import { ALL_AI_JOBS } from '../ai/aiJobTable.ts';
import { normalizeImageEditFeature } from '../ai/imageEditFeaturePolicy.ts';
import { compactTextOf, firstText, isRecord, type LooseRecord, recordOf, textOf } from '../records/looseValues.ts';
import type { CanonicalHistoryMetadata, HistoryDomain } from './historyEntry.ts';

/**
 * The order decides when a text fits both domains, so the architecture rows must stay before the
 * interior row. The words match anywhere in the compacted text, so "Bathroom" is found by "room",
 * while "arch" counts only as the whole text.
 */
const DOMAIN_WORDS: readonly (readonly [HistoryDomain, RegExp])[] = [
  ['architecture', /architecture|architectural|archviz|exterior|outdoor|facade|building|house|retail|^arch$/],
  ['architecture', /건축|외관|실외|파사드|건물/],
  ['interior', /interior|inside|indoor|room|home|kitchen|office|인테리어|실내|내부|방|룸/],
];

/**
 * These words are compared with the whole compacted name, unlike the label patterns below, which
 * match a part. That keeps "imageedit" (imgEdit) apart from "imageeditor" (detail-edit).
 */
const FEATURE_WORDS: readonly (readonly [feature: string, ...words: string[]])[] = [
  ['detail-edit', 'detailedit', 'detaileditor', 'imageeditor'],
  ['imgEdit', 'imgedit', 'imageedit'],
  ['img2style', 'img2style', 'imagestylizer', 'stylerender'],
  ['conceptToImage', 'concepttoimage', 'concept2img', 'conceptgenerator'],
];

/** Features that can be recognized by their label. The first match is used. */
const FEATURES_BY_LABEL: readonly (readonly [feature: string, label: RegExp])[] = [
  ['material-visualizer', /materialvisualizer|materialchange|vozizoravavedevodi/],
  ['conceptToImage', /concepttoimage|concept2img|conceptgenerator/],
  ['img2style', /img2style|imagestylizer|stylerender/],
  ['detail-edit', /detailedit|detaileditor|imageeditor/],
];

/** Types that are not in the table of AI jobs: those of older versions, and of features that run in the window. */
const OTHER_TYPES_BY_FEATURE: Readonly<Record<string, readonly string[]>> = {
  img2style: ['IMG2STYLE'],
  conceptToImage: ['CONCEPT_TO_IMAGE', 'CONCEPT2IMG'],
  'detail-edit': ['IMG2IMG'],
  'bg-remover': ['BG_REMOVER_FREE', 'BGREMOVE', 'BACKGROUND_REMOVER'],
  'magic-erase': ['MAGICERASE'],
  'texture-extraction': ['GET_TEXTURE', 'TEXTURE'],
  'seamless-texture': ['SEAMLESS_FREE'],
  'pbr-texture': ['PBR_TEXTURE', 'PBR'],
  video: ['VIDEO_GENERATION'],
  threed: ['3D', '3D_MODEL', 'THREED_CONVERT'],
  'scene-classification': ['SCENE_CLASSIFICATION'],
  analysis: ['ANALYZE'],
  sam: ['SAM'],
  'drawing-tool': ['TOOL_DRAWING'],
  'drawing-enlarge': ['TOOL_DRAWING_ENLARGE'],
  'adjust-tool': ['TOOL_ADJUST'],
  'perspective-tool': ['TOOL_PERSPECTIVE'],
};

/**
 * Pairs from the job table come first, so they win over the additional types if both contain the
 * same type. A feature can occur in several pairs, and jobs without a history feature are left
 * out.
 */
const TYPES_BY_FEATURE: readonly (readonly [feature: string, types: readonly string[]])[] = [
  ...ALL_AI_JOBS.flatMap(({ historyFeature, historyType }) =>
    historyFeature ? [[historyFeature, [historyType]] as const] : [],
  ),
  ...Object.entries(OTHER_TYPES_BY_FEATURE),
];

/**
 * The keys are also the surface names that are accepted unchanged from an entry. The feature
 * imgEdit is in none of the lists, so its surface comes from the stored value or from the type.
 */
const FEATURES_BY_SURFACE: Readonly<Record<string, readonly string[]>> = {
  'image-edit': ['detail-edit', 'img2style', 'conceptToImage', 'material-visualizer'],
  texture: ['texture-extraction', 'seamless-texture', 'tile-manager', 'pbr-texture'],
  upscaler: ['upscaler'],
  'bg-remover': ['bg-remover'],
  'image-tool': ['magic-erase'],
  video: ['video'],
  threed: ['threed'],
  analysis: ['scene-classification', 'analysis', 'sam'],
  tool: ['drawing-tool', 'drawing-enlarge', 'adjust-tool', 'perspective-tool'],
};

/**
 * Only for these types does a stored feature name pass through the image edit policy.
 */
const IMAGE_EDIT_HISTORY_TYPES = ['IMG2IMG', 'IMG2STYLE', 'CONCEPT_TO_IMAGE'];
/**
 * The order matters, because the first of these fields with a text decides the domain.
 */
const DOMAIN_FIELDS = ['imageEditDomain', 'detailEditVariant', 'domain', 'sceneType', 'scene'];
const FEATURE_FIELDS = ['feature', 'imageEditFeature'];
const LABEL_FIELDS = ['displayLabel', 'publicLabel'];

/**
 * The derived values replace the stored ones, even with null. Valid stored values survive because
 * the derivation reads them first, in normalized form: a stored feature "Image Editor" becomes
 * "detail-edit".
 */
export function withCanonicalHistoryMetadata<Entry extends object>(entry: Entry): Entry & CanonicalHistoryMetadata {
  return { ...entry, ...buildCanonicalHistoryMetadata(entry) };
}

export function buildCanonicalHistoryMetadata(given: unknown): CanonicalHistoryMetadata {
  const entry = recordOf(given);
  // The type tables and prefix checks use upper case.
  const type = textOf(entry.type).toUpperCase();
  const parts = partsOf(entry);
  const { options, providerOutput, output, policy } = parts;

  // This is kept apart from the stored feature, because it also decides below whether the result
  // asset can serve as a preview. With the label "Vozizora Vavedevodi" and the stored feature
  // "imgEdit", this is "material-visualizer", while the entry is listed as "imgEdit".
  const madeBy = resolveFeature(entry, type, parts);
  const historyFeature = normalizeHistoryFeature(entry.historyFeature) ?? madeBy;
  const imageEditDomain = normalizeImageEditDomain(entry.imageEditDomain) ?? resolveDomain(entry, parts);
  const resultMime = resolveMime(entry, type, parts);
  // Each value prefers what the entry stores over what is derived. The domain becomes the detail
  // edit variant only for detail edits. The result kind follows the MIME type if that is
  // conclusive, and otherwise the type of the entry: a THREED entry with
  // "application/octet-stream" still gets "model".
  return {
    historyFeature,
    imageEditDomain,
    detailEditVariant:
      normalizeImageEditDomain(entry.detailEditVariant) ?? (historyFeature === 'detail-edit' ? imageEditDomain : null),
    historySurface: resolveSurface(entry, historyFeature, type),
    displayLabel: firstText(
      ...fieldsOf(entry, 'displayLabel'),
      ...fieldsOf(options, ...LABEL_FIELDS, 'modelLabel'),
      ...fieldsOf(policy, ...LABEL_FIELDS, 'resultLabel'),
      ...fieldsOf(providerOutput, ...LABEL_FIELDS),
      ...fieldsOf(entry, 'engineName'),
    ),
    engineLabel: firstText(
      ...fieldsOf(entry, 'engineLabel', 'engineName'),
      ...fieldsOf(options, 'engineLabel', 'engineName', 'modelLabel', ...LABEL_FIELDS),
    ),
    previewAssetId: firstText(
      ...[entry, options, providerOutput, output].flatMap((part) =>
        fieldsOf(part, 'previewAssetId', 'thumbnailAssetId'),
      ),
      // The result of a 3D generation is a model file, which can't be shown as a preview.
      ...(madeBy === 'threed' ? [] : [entry, options, providerOutput].map(({ resultAssetId }) => resultAssetId)),
    ),
    resultKind:
      normalizeHistoryFeature(entry.resultKind) ?? kindOfMime(resultMime) ?? defaultResultOf(type)?.kind ?? null,
    resultMime,
  };
}

/** If the text contains both kinds, as in "house interior", returns the architecture domain. */
export function normalizeImageEditDomain(value: unknown): HistoryDomain | null {
  const text = compactTextOf(value);
  // The patterns have no global flag, so they keep no position between calls and can be shared.
  return DOMAIN_WORDS.find(([, words]) => words.test(text))?.[0] ?? null;
}

/** Returns the canonical name of a feature. Unknown names are kept. */
export function normalizeHistoryFeature(value: unknown): string | null {
  const word = compactTextOf(value);
  const known = FEATURE_WORDS.find(([, ...words]) => words.includes(word))?.[0];
  // An unknown name such as "Magic Erase" becomes "magic-erase". An empty text becomes null, so
  // that callers can continue with their next source by using "??".
  return known ?? (textOf(value).toLowerCase().replace(/\s+/g, '-') || null);
}

/**
 * Adds the fields that follow from the updated ones. This depends on the type of the entry: the result asset is an
 * image for some entries and a model file for others.
 */
export function withImpliedMetadata(updates: LooseRecord, entryType: string | null | undefined): LooseRecord {
  // Derived without the type of the entry, to see which fields the changed values themselves
  // imply.
  const ofUpdates: LooseRecord = { ...buildCanonicalHistoryMetadata(updates) };
  const ofEntry: LooseRecord = { ...buildCanonicalHistoryMetadata({ ...updates, type: entryType }) };
  // A field is added only if the update doesn't set it and both derivations have a value. The
  // first condition on the derivations keeps out mere defaults of the type, such as "image/png";
  // the second drops a preview that the type rules out, as for a model file.
  const implied = Object.keys(ofUpdates).filter((field) => !updates[field] && ofUpdates[field] && ofEntry[field]);
  // The value comes from the derivation with the type, since the type can change the result.
  return { ...updates, ...Object.fromEntries(implied.map((field) => [field, ofEntry[field]])) };
}

type Parts = ReturnType<typeof partsOf>;

/**
 * Collects the nested records once for all resolvers. A missing record becomes an empty one, so
 * its fields can be read without checks.
 */
function partsOf(entry: LooseRecord) {
  const options = recordOf(entry.options);
  const providerOutput = firstRecord(
    options.providerOutput,
    recordOf(options.output).providerOutput,
    entry.providerOutput,
  );
  const output = firstRecord(options.output, entry.output);
  // Takes the first record found and doesn't merge them: a policy in the options hides one in the
  // provider output. It needs both outputs, so it must come after them.
  const fromAny = (field: string) =>
    firstRecord(...[options, providerOutput, output, entry].map((part) => part[field]));
  const policy = fromAny('requestPolicy');
  const edit = fromAny('img2imgEdit');
  return {
    options,
    providerOutput,
    output,
    policy,
    edit,
    stylePreset: firstRecord(options.stylePreset, policy.stylePreset, edit.stylePreset),
    recipes: ['img2styleRecipe', 'conceptToImageRecipe'].map((field) => firstRecord(options[field], entry[field])),
  };
}

/** A label takes precedence over the options, but only the first label is checked. */
function resolveFeature(entry: LooseRecord, type: string, parts: Parts): string | null {
  const { options, policy, edit, providerOutput, output } = parts;
  // The label "Upscaler 4x" matches no pattern, and an engine label "Detail Editor" behind it is
  // then not tried. The names and the type decide instead.
  const label = firstText(
    ...fieldsOf(entry, 'displayLabel', 'engineLabel', 'engineName'),
    ...fieldsOf(options, ...LABEL_FIELDS, 'engineLabel', 'engineName'),
    ...fieldsOf(policy, ...LABEL_FIELDS),
    ...fieldsOf(providerOutput, ...LABEL_FIELDS),
  );
  const labelled = FEATURES_BY_LABEL.find(([, words]) => words.test(compactTextOf(label)))?.[0];
  if (labelled) return labelled;

  // Fields of the entry come before the options, the policy and the edit settings. The outputs are
  // read last.
  const named = normalizeHistoryFeature(
    firstText(
      ...fieldsOf(entry, 'historyFeature', 'imageEditFeature'),
      ...fieldsOf(options, 'historyFeature', ...FEATURE_FIELDS, 'usageFeature'),
      ...fieldsOf(policy, 'historyFeature', ...FEATURE_FIELDS),
      edit.feature,
      ...[providerOutput, output].flatMap((part) => [
        part.feature,
        ...fieldsOf(recordOf(part.requestPolicy), ...FEATURE_FIELDS),
        recordOf(part.img2imgEdit).feature,
      ]),
    ),
  );
  // An IMG2IMG entry whose edit settings contain only a scene type has no feature name, so it
  // becomes "detail-edit" through its type.
  if (!named) return featureOfType(type);
  return IMAGE_EDIT_HISTORY_TYPES.includes(type) ? normalizeImageEditFeature(named) : named;
}

function featureOfType(type: string): string | null {
  return TYPES_BY_FEATURE.find(([, types]) => types.includes(type))?.[0] ?? null;
}

function resolveSurface(entry: LooseRecord, feature: string | null, type: string): string | null {
  const own = textOf(entry.historySurface);
  if (own in FEATURES_BY_SURFACE) return own;
  // A stored surface that is not one of the known keys is still kept in normalized form, and takes
  // precedence over the surface of the feature.
  const named = normalizeHistoryFeature(own) ?? keyHolding(FEATURES_BY_SURFACE, feature);
  if (named) return named;
  // Reached only if there is no stored surface and the feature is in no list. The name of the type
  // then gives a hint: "PBR_TEXTURE" with an unknown feature still belongs to "texture".
  if (type.includes('TEXTURE')) return 'texture';
  return type.startsWith('TOOL_') ? 'tool' : keyHolding(FEATURES_BY_SURFACE, featureOfType(type));
}

/** Uses only the first field that has a value. */
function resolveDomain(entry: LooseRecord, parts: Parts): HistoryDomain | null {
  const { options, policy, edit, stylePreset, recipes, providerOutput, output } = parts;
  // Each output is directly followed by its own policy and edit settings, so all fields of the
  // provider output are read before those of the other output.
  const outputs = [providerOutput, output].flatMap((part) => [
    part,
    recordOf(part.requestPolicy),
    recordOf(part.img2imgEdit),
  ]);
  // With the scene type "Bathroom" in the edit settings and the domain "facade" in the provider
  // output, the first one decides and the result is "interior".
  return normalizeImageEditDomain(
    firstText(
      ...fieldsOf(entry, 'imageEditDomain', 'detailEditVariant', 'domain'),
      ...[options, policy, edit].flatMap((part) => fieldsOf(part, ...DOMAIN_FIELDS)),
      stylePreset.sceneType,
      ...recipes.flatMap((recipe) => fieldsOf(recipe, 'imageEditDomain', 'domain', 'sceneType')),
      ...outputs.flatMap((part) => fieldsOf(part, ...DOMAIN_FIELDS)),
    ),
  );
}

function resolveMime(entry: LooseRecord, type: string, { options, providerOutput, output }: Parts): string | null {
  const named = firstText(
    ...fieldsOf(entry, 'resultMime', 'mimeType'),
    ...[options, providerOutput, output].flatMap((part) => fieldsOf(part, 'resultMime', 'mimeType', 'mime')),
  );
  // Lower case is needed for the prefix checks in kindOfMime.
  return named?.toLowerCase() ?? defaultResultOf(type)?.mime ?? null;
}

function kindOfMime(mime: string | null): string | null {
  if (mime?.startsWith('image/')) return 'image';
  if (mime?.startsWith('video/')) return 'video';
  // A MIME type that names no known kind gives null, so that the caller can use the default of the
  // type.
  return mime && /model|gltf|glb|fbx/.test(mime) ? 'model' : null;
}

function defaultResultOf(type: string): { kind: string; mime: string } | null {
  const feature = featureOfType(type);
  if (feature === 'video') return { kind: 'video', mime: 'video/mp4' };
  if (feature === 'threed') return { kind: 'model', mime: 'model/gltf-binary' };
  // Any other type counts as an image, even an unknown one. Without a type nothing is assumed,
  // which keeps the metadata of an empty entry null.
  return type ? { kind: 'image', mime: 'image/png' } : null;
}

function keyHolding(table: Readonly<Record<string, readonly string[]>>, value: string | null): string | null {
  // A missing value matches no key. If several lists contain the value, the first key wins.
  return Object.keys(table).find((key) => value && table[key]?.includes(value)) ?? null;
}

/**
 * Keeps the order of the names, which is the order of precedence in firstText. Missing fields stay
 * in the list as undefined.
 */
function fieldsOf(part: LooseRecord, ...fields: readonly string[]): unknown[] {
  return fields.map((field) => part[field]);
}

function firstRecord(...candidates: readonly unknown[]): LooseRecord {
  return candidates.find(isRecord) ?? {};
}
