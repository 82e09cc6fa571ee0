/** The reasons why an item was not added to a board that have their own text. All others share one. */
const REFUSALS = [
  'no_open_board',
  'board_read_only',
  'library_file_missing',
  'asset_upload_single_file_limit_exceeded',
  'board_import_timeout',
  'board_import_target_unavailable',
  'network_unavailable',
  'team_document_import_type_invalid',
] as const;

/** Returns the key of the text in `library:refusals`. */
export function refusalKeyOf(refusal: string): (typeof REFUSALS)[number] | 'other' {
  const isOffline = refusal.startsWith('r2_download_failed') || refusal === 'board_import_target_unconfirmed';
  return isOffline ? 'network_unavailable' : (REFUSALS.find((code) => code === refusal) ?? 'other');
}
