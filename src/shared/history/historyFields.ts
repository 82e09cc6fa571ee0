/**
 * Converts entries to database rows and back. Each field is a column, with the same names on this computer and on the
 * server.
 */
import { isRecord, type LooseRecord, listOf, parsedJson, recordOf, textOf } from '../records/looseValues.ts';
import { withCanonicalHistoryMetadata } from './canonicalHistoryMetadata.ts';
import type { HistoryEntry, HistoryEntryDraft, HistoryNameFields } from './historyEntry.ts';

/** In the order of the columns. */
export const HISTORY_FIELDS = [
  'id',
  'nodeId',
  'userId',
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
  'type',
  'engineId',
  'engineName',
  'prompt',
  'options',
  'status',
  'error',
  'apiGenerationId',
  'connectedNodes',
  'edges',
  'hasLocalHistory',
  'adminNote',
  'isFavorite',
  'thumbnailUrl',
  'sourceImageUrl',
  'createdAt',
  'updatedAt',
] as const satisfies readonly (keyof HistoryEntry)[];

export const HISTORY_COLUMNS: readonly string[] = HISTORY_FIELDS.map(historyColumnOf);

export const JSON_COLUMNS: ReadonlySet<string> = new Set(['options', 'connected_nodes', 'edges']);

/** Columns for administrators, which are not loaded for users. */
export const USER_HIDDEN_HISTORY_COLUMNS: readonly string[] = ['admin_note', 'is_favorite'];

const FIXED_FIELDS = ['id', 'userId', 'boardId', 'sourceNodeId', 'type', 'createdAt', 'updatedAt'];
export const UPDATE_FIELD_MAP: ReadonlyMap<string, string> = new Map(
  HISTORY_FIELDS.filter((field) => !FIXED_FIELDS.includes(field)).map((field) => [field, historyColumnOf(field)]),
);

export function historyColumnOf(field: string): string {
  return field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
}

export function genId(): string {
  return `hist_${crypto.randomUUID()}`;
}

/**
 * Returns null for data URLs, which would fill the table, and for blob URLs, which are only valid while the page is
 * open.
 */
export function sanitizeHistoryMediaUrl(value: unknown): string | null {
  const address = textOf(value);
  return address && !/^(?:data:image\/|blob:)/i.test(address) ? address : null;
}

/**
 * Returns all columns of a new entry, with default values for missing fields. JSON and flags are not converted to
 * strings.
 */
export function entryToHistoryRow(draft: HistoryEntryDraft, now: string): Record<string, unknown> {
  const entry: LooseRecord = { ...withCanonicalHistoryMetadata(draft) };
  const defaults: LooseRecord = { id: entry.id || genId(), type: 'UNKNOWN', status: 'pending', createdAt: now };
  return Object.fromEntries(
    HISTORY_FIELDS.map((field) => {
      const column = historyColumnOf(field);
      const value = storedValueOf(column, entry[field]);
      return [column, value === null || value === '' ? (defaults[field] ?? null) : value];
    }),
  );
}

/** Returns the columns that an update changes. Null clears a column. */
export function updatesToHistoryRow(updates: LooseRecord): Record<string, unknown> {
  const changes = Object.entries(updates).flatMap(([field, value]) => {
    const column = UPDATE_FIELD_MAP.get(field);
    return column && value !== undefined ? [[column, storedValueOf(column, value)]] : [];
  });
  return Object.fromEntries(changes);
}

function storedValueOf(column: string, value: unknown): unknown {
  if (column === 'has_local_history') return value !== false;
  if (column === 'is_favorite') return value === true;
  if (column === 'thumbnail_url' || column === 'source_image_url') return sanitizeHistoryMediaUrl(value);
  // Objects can't be stored in a text column.
  return value === undefined || (typeof value === 'object' && !JSON_COLUMNS.has(column)) ? null : value;
}

/** Converts a local or remote row. Columns that weren't selected are missing in the entry. */
export function rowToEntry(row: LooseRecord): HistoryEntry {
  const options = recordOf(jsonOf(row.options));
  const present = HISTORY_FIELDS.filter((field) => historyColumnOf(field) in row);
  const fields = Object.fromEntries(present.map((field) => [field, row[historyColumnOf(field)]]));
  return {
    ...(fields as unknown as HistoryEntry),
    options,
    connectedNodes: listOf(jsonOf(row.connected_nodes)).filter(isRecord),
    edges: listOf(jsonOf(row.edges)).filter(isRecord),
    hasLocalHistory: row.has_local_history !== false && row.has_local_history !== 0,
    adminNote: textOf(row.admin_note),
    isFavorite: row.is_favorite === true || row.is_favorite === 1,
    ...readHistoryNameFields({ ...row, options }),
  };
}

function jsonOf(value: unknown): unknown {
  return typeof value === 'string' ? parsedJson(value) : value;
}

interface OptionField {
  /** The name of the column that contains the value if the options aren't loaded. */
  alias: string;
  path: readonly string[];
}

const optionField = (alias: string, ...path: string[]): OptionField => ({ alias, path });

/** Needed to name a generation in lists. */
export const NAME_FIELDS = {
  realismVersion: optionField('name_adjust_realism_version', 'requestPolicy', 'adjustRealism', 'version'),
  focusExtendMode: optionField('name_focus_extend_mode', 'img2imgEdit', 'focusExtendMode'),
  requestedFocusExtendMode: optionField('name_focus_extend_request_mode', 'requestPolicy', 'focusExtendMode'),
};

/** Needed to show the model that was used in the detail view. */
export const ENGINE_FIELDS = {
  actualModel: optionField('engine_actual_model', 'actualModel'),
  requestedModel: optionField('engine_requested_model', 'requestPolicy', 'requestedModel'),
  gptQuality: optionField('engine_gpt_quality', 'requestPolicy', 'gptImage25', 'quality'),
  quality: optionField('engine_quality', 'quality'),
  requestedSize: optionField('engine_requested_size', 'requestedSize'),
  size: optionField('engine_size', 'size'),
};

export function readHistoryNameFields(row: LooseRecord): HistoryNameFields {
  const { realismVersion, focusExtendMode, requestedFocusExtendMode } = NAME_FIELDS;
  const modes = [focusExtendMode, requestedFocusExtendMode].map((field) => textOf(optionValueOf(row, field)));
  const mode = modes.find((word) => word === 'focus' || word === 'extend');
  return {
    ...(String(optionValueOf(row, realismVersion)) === '1' && { adjustRealismVersion: 1 }),
    ...(mode && { focusExtendMode: mode }),
  };
}

export function readHistoryEngineFields(row: LooseRecord) {
  const { actualModel, requestedModel, gptQuality, quality, requestedSize, size } = ENGINE_FIELDS;
  const firstOf = (...fields: OptionField[]) => fields.map((field) => textOf(optionValueOf(row, field))).find(Boolean);
  return {
    engineModelId: firstOf(actualModel, requestedModel),
    engineQuality: firstOf(gptQuality, quality),
    engineSize: firstOf(requestedSize, size),
  };
}

function optionValueOf(row: LooseRecord, { alias, path }: OptionField): unknown {
  return row[alias] ?? path.reduce<unknown>((value, key) => recordOf(value)[key], row.options);
}
