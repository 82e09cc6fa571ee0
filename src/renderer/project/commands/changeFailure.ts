/** Explains to the user why a change of projects or boards failed. */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { i18n } from '../../locales/index.ts';
import { COMMON_FAILURES, type CommonFailure } from '../../platform/errors/commonFailures.ts';
import { addToast } from '../../ui/index.ts';
import { syncSupabaseProjects } from '../index.ts';

export type ChangeFailure =
  CommonFailure | 'changedMeanwhile' | 'notAllowed' | 'lastBoard' | 'stillSaving' | 'slidesUnsent' | 'unknown';

/** Codes that are missing here get a neutral text. */
export const FAILURES: Readonly<Record<string, ChangeFailure>> = {
  ...COMMON_FAILURES,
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
  board_canvas_last: 'lastBoard',
  image_doc_edit_forbidden: 'notAllowed',
  team_asset_access_denied: 'notAllowed',
  team_permission_denied: 'notAllowed',
  board_move_body_not_saved: 'stillSaving',
  project_copy_sync_pending: 'stillSaving',
  solo_sync_pending: 'stillSaving',
  markup_board_document_limit: 'slidesUnsent',
  markup_document_exists: 'slidesUnsent',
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
};

/** The code can be a general one of the database, and the message then has the code of the cause. */
export function changeFailureOf(error: unknown): ChangeFailure {
  const known = [codeOf(error) ?? '', messageOf(error)].find((code) => Object.hasOwn(FAILURES, code));
  return (known && FAILURES[known]) || 'unknown';
}

/** Retrying would fail again. */
const FINAL: readonly ChangeFailure[] = ['notAllowed', 'lastBoard', 'updateNeeded'];

/** Pass `retry` so that the user can repeat the change. Otherwise, a name that was typed would be lost. */
export async function showChangeFailure(
  title: string,
  error: unknown,
  { replaceKey = 'project-change', retry }: { replaceKey?: string; retry?: () => unknown } = {},
): Promise<void> {
  const failure = changeFailureOf(error);
  const code = codeOf(error) ?? messageOf(error).slice(0, 120);
  const toast = {
    title,
    replaceKey,
    ...(retry &&
      !FINAL.includes(failure) && {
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
