/** The columns of the server's history table that each kind of read selects. */
import { DISPLAY_OPTION_PATHS } from '../../../../shared/history/historyDisplayEntry.ts';
import {
  ENGINE_FIELDS,
  HISTORY_COLUMNS,
  NAME_FIELDS,
  USER_HIDDEN_HISTORY_COLUMNS,
} from '../../../../shared/history/historyFields.ts';
import { HISTORY_PAYLOAD_COLUMNS, type HistoryPayload } from '../historyQuery.ts';

/** Older servers do not have these columns and store the values only in the options. */
export const CANONICAL_COLUMNS: readonly string[] = [
  ...['history_feature', 'image_edit_domain', 'detail_edit_variant', 'history_surface', 'display_label'],
  ...['engine_label', 'preview_asset_id', 'result_kind', 'result_mime'],
];

/** Returns the path to a value inside the options, as text or as JSON. */
export function optionColumnPath(path: readonly string[], { asText = true } = {}): string {
  // The path `['a', 'b']` becomes `options->a->>b`. Only the last arrow differs: `->>` gives text,
  // while `->` gives JSON, as in `options->a->b`.
  return `options${path.map((key, index) => `${asText && index === path.length - 1 ? '->>' : '->'}${key}`).join('')}`;
}

/**
 * The form `alias:path` makes the server return a nested value under a flat name.
 */
const aliased = (fields: readonly { alias: string; path: readonly string[] }[]) =>
  fields.map(({ alias, path }) => `${alias}:${optionColumnPath(path)}`);
const NAME_COLUMNS = aliased(Object.values(NAME_FIELDS));
const withoutHidden = (columns: readonly string[]) =>
  columns.filter((column) => !USER_HIDDEN_HISTORY_COLUMNS.includes(column));

/**
 * Only `detail` goes without the name columns. The list for `home` is used as it stands, without
 * the filter for hidden columns.
 */
export const REMOTE_COLUMNS: Readonly<Record<HistoryPayload, readonly string[]>> = Object.freeze({
  detail: withoutHidden(HISTORY_COLUMNS),
  card: [...withoutHidden(HISTORY_PAYLOAD_COLUMNS.card), ...NAME_COLUMNS],
  summary: [...withoutHidden(HISTORY_PAYLOAD_COLUMNS.summary), ...NAME_COLUMNS],
  home: [...HISTORY_PAYLOAD_COLUMNS.home, ...NAME_COLUMNS],
});

/**
 * The options are not selected as a whole. The display columns below pick single values out of
 * them by path.
 */
const LEFT_OUT_OF_DISPLAY = [
  ...['user_id', 'prompt', 'options', 'connected_nodes', 'edges', 'has_local_history'],
  ...USER_HIDDEN_HISTORY_COLUMNS,
];

/**
 * The quad mesh value is read as JSON so that it keeps its type. Read as text, it would arrive as
 * a string.
 */
export const REMOTE_DISPLAY_COLUMNS: readonly string[] = [
  ...HISTORY_COLUMNS.filter((column) => !LEFT_OUT_OF_DISPLAY.includes(column)),
  ...Object.entries(DISPLAY_OPTION_PATHS).map(
    ([alias, path]) => `${alias}:${optionColumnPath(path, { asText: alias !== 'threed_quad_mesh' })}`,
  ),
  ...NAME_COLUMNS,
  ...aliased(Object.values(ENGINE_FIELDS)),
];

/**
 * A finished select list in one string, unlike the arrays above.
 */
export const OWN_RECIPE_COLUMNS = 'id, user_id, status, has_local_history, created_at, options';
