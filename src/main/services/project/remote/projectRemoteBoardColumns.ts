/**
 * The columns for reading board rows. Older servers, which have no workspaces, lack the additional columns of the
 * longer lists.
 */
export const BOARD_ROW_COLUMNS = [
  'id',
  'project_id',
  'name',
  'starred',
  'unsaved',
  'thumbnail_asset_id',
  'node_count',
  'created_at',
  'updated_at',
  'last_opened_at',
  'revision',
  'lifecycle_version',
  'last_mutation_id',
  'references_synced_revision',
] as const;
const DETAIL_LEGACY = [...BOARD_ROW_COLUMNS, 'deleted_at', 'deleted_by', 'planning_json'];

export const REMOTE_BOARD_LIST_COLUMNS = [
  ...BOARD_ROW_COLUMNS,
  'catalog_thumbnail_asset_id',
  'board_folder_id',
  'real_project_id',
].join(', ');
export const REMOTE_BOARD_LIST_COLUMNS_LEGACY = BOARD_ROW_COLUMNS.join(', ');
export const REMOTE_BOARD_DETAIL_COLUMNS = [
  ...DETAIL_LEGACY,
  'board_folder_id',
  'real_project_id',
  'schema_version',
].join(', ');
export const REMOTE_BOARD_DETAIL_COLUMNS_LEGACY = DETAIL_LEGACY.join(', ');
