/**
 * Creates the flat form of an entry that the detail view shows. The source is a complete entry, or a server row that
 * contains single options as columns.
 */
import { compactTextOf, firstText, isRecord, type LooseRecord, recordOf, textOf } from '../records/looseValues.ts';
import type { HistoryDisplayEntry, HistoryDisplayOptions } from './historyEntry.ts';
import { historyColumnOf, readHistoryEngineFields, readHistoryNameFields } from './historyFields.ts';
import { getHistoryUserPrompt } from './historyUserPrompt.ts';

/** The columns of such rows and the paths of the options that they contain. */
export const DISPLAY_OPTION_PATHS = {
  text_to_image_prompt: ['prompt'],
  img_edit_base_prompt: ['img2imgEdit', 'basePrompt'],
  video_user_prompt: ['userPrompt'],
  video_prompt_summary: ['promptSummary'],
  video_end_asset_id: ['endAssetId'],
  video_contract_end_asset_id: ['sourceContract', 'endAssetId'],
  video_source_mode: ['sourceMode'],
  video_director_mode: ['directorBoard', 'mode'],
  threed_task_id: ['taskId'],
  threed_provider_task_id: ['providerTaskId'],
  threed_model_url: ['modelUrl'],
  threed_glb_url: ['glbUrl'],
  threed_fbx_url: ['fbxUrl'],
  threed_obj_url: ['objUrl'],
  threed_path: ['path'],
  threed_format: ['format'],
  threed_model_format: ['modelFormat'],
  threed_quad_mesh: ['quadMesh'],
  threed_thumbnail_asset_id: ['thumbnailAssetId'],
  threed_rendered_image_url: ['renderedImageUrl'],
  threed_output_task_id: ['providerOutput', 'taskId'],
  threed_output_provider_task_id: ['providerOutput', 'providerTaskId'],
  threed_output_job_id: ['providerOutput', 'jobId'],
  threed_output_rendered_image_url: ['providerOutput', 'renderedImageUrl'],
} as const satisfies Readonly<Record<string, readonly string[]>>;

/**
 * Fields that are always present in the result, with null if the source lacks them. The constant
 * type lets the compiler check each name and derive the type of the copied part from this list.
 */
const FIXED_FIELDS = [
  'id',
  'nodeId',
  'boardId',
  'sourceAssetId',
  'resultAssetId',
  'sourceNodeId',
  'historyFeature',
  'imageEditDomain',
  'detailEditVariant',
  'historySurface',
  'displayLabel',
  'engineLabel',
  'previewAssetId',
  'resultKind',
  'resultMime',
  'engineId',
  'engineName',
  'status',
  'error',
  'apiGenerationId',
  'thumbnailUrl',
  'sourceImageUrl',
  'createdAt',
  'updatedAt',
] as const satisfies readonly (keyof HistoryDisplayEntry)[];

/**
 * Copied from the compact options to the top level of the display entry.
 */
const MODEL_FIELDS = ['taskId', 'providerTaskId', 'modelUrl', 'glbUrl', 'fbxUrl', 'objUrl', 'path'] as const;
/**
 * A connected node counts as the model node only if it has one of these. A task id alone is not
 * enough.
 */
const MODEL_FILE_FIELDS = ['modelUrl', 'glbUrl', 'fbxUrl', 'objUrl', 'path'];

export function buildHistoryDisplayEntry(given: unknown): HistoryDisplayEntry {
  const entry = recordOf(given);
  const options = compactOptionsFromEntry(entry);
  // The prompt is looked up in the complete options if the entry has them, since the compact ones
  // omit the prompt fields. The compact options only stand in for a row without options.
  const withOptions = { ...entry, options: isRecord(entry.options) ? entry.options : options };
  // Reads the field itself, then its column, such as "node_id" for "nodeId". An empty string
  // counts as missing and becomes null.
  const fixed = FIXED_FIELDS.map((field) => [field, entry[field] || entry[historyColumnOf(field)] || null]);
  const { format, thumbnailAssetId } = options;
  const display = Object.fromEntries(fixed) as Pick<HistoryDisplayEntry, (typeof FIXED_FIELDS)[number]>;
  // The order matters: the preview and the type must follow the fixed fields, so that a missing
  // preview can be replaced by the thumbnail. Optional fields without a value are left out instead
  // of being null.
  return {
    isHistoryDisplayEntry: true,
    ...display,
    previewAssetId: display.previewAssetId ?? thumbnailAssetId ?? null,
    type: textOf(entry.type) || 'UNKNOWN',
    ...filled({
      userPrompt: getHistoryUserPrompt(withOptions),
      endAssetId: options.endAssetId,
      ...Object.fromEntries(MODEL_FIELDS.map((field) => [field, options[field]])),
      format,
      modelFormat: options.modelFormat ?? format,
      thumbnailAssetId,
      resultImageUrl: options.renderedImageUrl,
    }),
    ...readHistoryNameFields(entry),
    ...filled(readHistoryEngineFields(entry)),
    options,
  };
}

/**
 * Returns only the options that the detail view shows. Older entries store some of them only in their connected nodes.
 */
export function compactOptionsFromEntry(entry: LooseRecord): HistoryDisplayOptions {
  const options = recordOf(entry.options);
  const output = recordOf(options.providerOutput);
  // Uses the first of the two fields that is an array, so an empty array in the first one hides
  // the second.
  const nodes = [entry.connectedNodes, entry.connected_nodes].find(Array.isArray)?.map(recordOf) ?? [];
  // A node qualifies by its role or by a recipe that names an end frame. The recipe's id is
  // preferred below over the asset of the node.
  const endNode = recordOf(nodes.find((node) => isEndFrameRole(node.role) || recordOf(node.videoRecipe).endAssetId));
  const modelNode = recordOf(nodes.find((node) => MODEL_FILE_FIELDS.some((field) => node[field])));
  /** The value can be a field of the entry, a column of the row, an option, or a field of a node. */
  const modelText = (field: string) =>
    firstText(entry[field], entry[`threed_${historyColumnOf(field)}`], options[field], modelNode[field]);

  // The order is entry, columns, options, then the connected node, so the node matters only if
  // nothing else names the end frame.
  const endAssetId = firstText(
    entry.endAssetId,
    entry.end_asset_id,
    entry.video_end_asset_id,
    entry.video_contract_end_asset_id,
    options.endAssetId,
    recordOf(options.sourceContract).endAssetId,
    recordOf(endNode.videoRecipe).endAssetId,
    endNode.assetId,
  );
  const mode = firstText(entry.video_director_mode, recordOf(options.directorBoard).mode);
  const providerTaskId = firstText(
    entry.providerTaskId,
    entry.threed_provider_task_id,
    entry.threed_output_provider_task_id,
    options.providerTaskId,
    output.providerTaskId,
    modelNode.providerTaskId,
  );
  // Determined first because it also replaces a missing format below. The reverse replacement
  // happens only in buildHistoryDisplayEntry.
  const modelFormat = modelText('modelFormat');
  const renderedImageUrl = firstText(
    entry.resultImageUrl,
    entry.threed_rendered_image_url,
    entry.threed_output_rendered_image_url,
    options.renderedImageUrl,
    output.renderedImageUrl,
  );
  // The provider task id and the image are the values found above, so they appear here even if
  // they were stored outside the provider output.
  const providerOutput = filled({
    taskId: firstText(entry.threed_output_task_id, output.taskId),
    providerTaskId,
    jobId: firstText(entry.threed_output_job_id, output.jobId),
    renderedImageUrl,
  });
  // The nested records are created only if they have content; otherwise null is passed and the
  // field is removed. The flag is searched with a null check instead of firstText, because false
  // is a valid value that must end the search.
  return filled({
    endAssetId,
    sourceContract: endAssetId && { endAssetId },
    sourceMode: firstText(entry.sourceMode, entry.video_source_mode, options.sourceMode),
    directorBoard: mode && { mode },
    taskId: modelText('taskId'),
    providerTaskId,
    modelUrl: modelText('modelUrl'),
    glbUrl: modelText('glbUrl'),
    fbxUrl: modelText('fbxUrl'),
    objUrl: modelText('objUrl'),
    path: modelText('path'),
    modelFormat,
    format: modelText('format') ?? modelFormat,
    thumbnailAssetId: firstText(entry.thumbnailAssetId, entry.threed_thumbnail_asset_id, options.thumbnailAssetId),
    renderedImageUrl,
    quadMesh: flagOf([entry.quadMesh, entry.threed_quad_mesh, options.quadMesh].find((value) => value != null)),
    providerOutput: Object.keys(providerOutput).length > 0 ? providerOutput : null,
  });
}

/** Accepts "End_Frame", "end-frame" and "end". */
export function isEndFrameRole(role: unknown): boolean {
  // Compares the whole compacted role, so a role that merely contains "end" doesn't match.
  return ['end', 'endframe'].includes(compactTextOf(role));
}

/**
 * Rows can contain the flag as text. Anything other than the two booleans and their texts gives
 * null, and the option is then left out.
 */
function flagOf(value: unknown): boolean | null {
  if (value === true || value === 'true') return true;
  return value === false || value === 'false' ? false : null;
}

/**
 * Mirrors at the type level what the function below does: each field becomes optional and loses
 * its empty values.
 */
type Filled<Fields> = { [Field in keyof Fields]?: Exclude<Fields[Field], null | undefined | ''> };

/** Removes fields that are null, undefined or empty strings. */
function filled<Fields extends object>(fields: Fields): Filled<Fields> {
  // A plain truthiness check would also remove false, and with it a quad mesh flag that is
  // switched off.
  const entries = Object.entries(fields).filter(([, value]) => value !== null && value !== undefined && value !== '');
  return Object.fromEntries(entries) as Filled<Fields>;
}
