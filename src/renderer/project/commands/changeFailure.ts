/** Explains to the user why a change of projects or boards failed. */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { syncSupabaseProjects } from '../index.ts';

export type ChangeFailure =
  | 'changedMeanwhile'
  | 'notAllowed'
  | 'storageFull'
  | 'stillSaving'
  | 'slidesUnsent'
  | 'slidesElsewhere'
  | 'tooManySlides'
  | 'signInAgain'
  | 'updateNeeded'
  | 'offline'
  | 'unknown';

/** Codes that are missing here get a neutral text. Name the network only if the network or the session check has failed. */
export const FAILURES: Readonly<Record<string, ChangeFailure>> = {
  board_canvas_id_taken: 'changedMeanwhile',
  board_canvas_not_found: 'changedMeanwhile',
  board_canvas_order_stale: 'changedMeanwhile',
  board_canvas_stale: 'changedMeanwhile',
  board_folder_not_found: 'changedMeanwhile',
  board_move_stale: 'changedMeanwhile',
  board_move_target_not_found: 'changedMeanwhile',
  board_not_found: 'changedMeanwhile',
  board_save_stale: 'changedMeanwhile',
  board_scope_mismatch: 'changedMeanwhile',
  board_tombstoned: 'changedMeanwhile',
  board_trash_not_found: 'changedMeanwhile',
  board_trash_stale: 'changedMeanwhile',
  image_doc_missing: 'changedMeanwhile',
  image_doc_not_found: 'changedMeanwhile',
  personal_board_catalog_changed: 'changedMeanwhile',
  personal_catalog_changed: 'changedMeanwhile',
  project_catalog_project_id_taken: 'changedMeanwhile',
  project_not_found: 'changedMeanwhile',
  source_project_not_found: 'changedMeanwhile',
  target_not_found: 'changedMeanwhile',
  target_project_not_found: 'changedMeanwhile',
  team_board_name_changed: 'changedMeanwhile',
  team_board_not_found: 'changedMeanwhile',
  team_board_stale: 'changedMeanwhile',
  team_catalog_changed: 'changedMeanwhile',
  team_folder_catalog_changed: 'changedMeanwhile',
  team_folder_not_found: 'changedMeanwhile',
  team_not_found: 'changedMeanwhile',
  team_project_not_found: 'changedMeanwhile',
  42501: 'notAllowed',
  board_read_only: 'notAllowed',
  image_doc_edit_forbidden: 'notAllowed',
  team_permission_denied: 'notAllowed',
  project_quota_exceeded: 'storageFull',
  team_storage_quota_exceeded: 'storageFull',
  board_move_body_not_saved: 'stillSaving',
  project_copy_sync_pending: 'stillSaving',
  solo_sync_pending: 'stillSaving',
  markup_board_document_limit: 'tooManySlides',
  markup_document_exists: 'slidesElsewhere',
  markup_document_not_found: 'slidesUnsent',
  markup_edit_forbidden: 'slidesUnsent',
  markup_edit_lease_lost: 'slidesUnsent',
  markup_edit_locked: 'slidesUnsent',
  markup_media_changed: 'slidesUnsent',
  markup_media_file_missing: 'slidesUnsent',
  markup_media_missing: 'slidesUnsent',
  markup_media_team_unshared: 'slidesUnsent',
  markup_media_upload_failed: 'slidesUnsent',
  markup_page_limit: 'slidesUnsent',
  markup_revision_conflict: 'slidesUnsent',
  markup_server_board_not_owned: 'slidesUnsent',
  markup_server_local_changed: 'slidesUnsent',
  markup_server_manifest_invalid: 'slidesUnsent',
  markup_server_media_read_failed: 'slidesUnsent',
  markup_server_not_linked: 'slidesUnsent',
  markup_server_page_invalid: 'slidesUnsent',
  markup_server_page_missing: 'slidesUnsent',
  markup_server_pull_incomplete: 'slidesUnsent',
  markup_server_reload_required: 'slidesUnsent',
  markup_server_scope_unsupported: 'slidesUnsent',
  auth_required: 'signInAgain',
  auth_session_expired: 'signInAgain',
  not_authenticated: 'signInAgain',
  PGRST301: 'signInAgain',
  'JWT expired': 'signInAgain',
  app_update_required: 'updateNeeded',
  // Every change starts with a lease from the server.
  account_write_lease_acquire_failed: 'offline',
  account_write_lease_acquire_uncertain: 'offline',
  account_write_lease_recovery_failed: 'offline',
  account_write_lease_recovery_pending: 'offline',
  // An earlier change left a lease that could not be released yet.
  account_write_lease_release_uncertain: 'offline',
  auth_session_unavailable: 'offline',
  auth_unavailable: 'offline',
  board_canvas_offline: 'offline',
  board_save_unconfirmed: 'offline',
  board_write_unconfirmed: 'offline',
  image_doc_unavailable: 'offline',
  markup_server_timeout: 'offline',
  markup_server_unavailable: 'offline',
  network_unavailable: 'offline',
  paid_ai_server_timeout: 'offline',
  personal_board_trash_request_failed: 'offline',
  project_auth_unavailable: 'offline',
  project_catalog_auth_unavailable: 'offline',
  project_catalog_remote_request_failed: 'offline',
  project_copy_offline: 'offline',
  project_copy_twins_unavailable: 'offline',
  project_delete_unconfirmed: 'offline',
  project_not_saved_online: 'offline',
  project_remote_read_failed: 'offline',
  remote_unavailable: 'offline',
  'fetch failed': 'offline',
  'TypeError: fetch failed': 'offline',
};

/** The code can be a general one of the database, and the message then has the code of the cause. */
export function changeFailureOf(error: unknown): ChangeFailure {
  const known = [codeOf(error) ?? '', messageOf(error)].find((code) => Object.hasOwn(FAILURES, code));
  return (known && FAILURES[known]) || 'unknown';
}

/** Returns the text about the connection if that is why the change failed. Otherwise, returns the given text. */
export function offlineTextOr(error: unknown, text: string): string {
  return changeFailureOf(error) === 'offline' ? i18n.t('common:changeFailures.offline') : text;
}

/** Retrying would fail again. */
const FINAL: readonly ChangeFailure[] = ['notAllowed', 'updateNeeded'];

/** Pass `retry` so that the user can repeat the change. Otherwise, a name that was typed would be lost. */
export async function showChangeFailure(
  title: string,
  error: unknown,
  { replaceKey = 'project-change', retry }: { replaceKey?: string; retry?: () => unknown } = {},
): Promise<void> {
  const failure = changeFailureOf(error);
  const code = codeOf(error) ?? messageOf(error).slice(0, 120);
  const isRetryable = retry && !FINAL.includes(failure);
  const toast = {
    title,
    replaceKey,
    ...(isRetryable && {
      duration: 0,
      actions: [{ label: i18n.t('common:actions.retry'), onClick: () => void retry() }],
    }),
  };
  if (failure !== 'changedMeanwhile') {
    addToast({ ...toast, type: 'error', message: i18n.t(`common:changeFailures.${failure}`, { code }) });
    return;
  }
  void syncSupabaseProjects();
  await i18n.loadNamespaces('tools');
  addToast({ ...toast, type: 'warning', message: i18n.t('tools:project.moveStateChanged', { code }) });
}
