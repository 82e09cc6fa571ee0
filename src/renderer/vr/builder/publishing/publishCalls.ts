/*
 * Turns the outcome of publishing calls into something the user can read. A failed reply becomes
 * an error that carries a code, and that code is later looked up in a table which groups many
 * codes under a few translated texts. Codes outside the table go to the texts shared by the whole
 * app, with a neutral text as the last resort. Copying a link is separate from this path and
 * reports its own result in a toast.
 */
import type { ResourceNamespaceMap } from 'i18next';
import type { VrPublishReply } from '../../../../shared/channels/vrBuilder.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { i18n } from '../../../locales/index.ts';
import { commonFailureTextOr } from '../../../platform/errors/commonFailures.ts';
import { addToast } from '../../../ui/index.ts';

/**
 * Ties the table to the translation keys, so that a misspelled or removed key is a type error
 * instead of a missing text at run time.
 */
type Failure = keyof ResourceNamespaceMap['vrPublishing']['failures'];

/** Codes that are missing here get a neutral text. */
const FAILURES: Readonly<Record<string, Failure>> = {
  vr_publish_slug_taken: 'slugTaken',
  vr_publish_slug_reserved: 'slugTaken',
  vr_publish_project_mismatch: 'slugTaken',
  vr_publish_expired: 'slugTaken',
  vr_publish_inactive: 'slugTaken',
  vr_publish_gc_deleted: 'slugTaken',
  vr_publish_already_running: 'running',
  vr_incremental_publish_asset_busy: 'running',
  vr_incremental_publish_project_busy: 'running',
  vr_publish_personal_source_local_conflict: 'conflict',
  vr_publish_team_source_local_conflict: 'conflict',
  vr_publish_team_source_revision_conflict: 'conflict',
  vr_publish_personal_source_lease_required: 'editedElsewhere',
  vr_publish_personal_source_read_only: 'editedElsewhere',
  vr_publish_team_source_lease_lost: 'editedElsewhere',
  vr_publish_team_source_lease_required: 'editedElsewhere',
  vr_publish_team_source_read_only: 'editedElsewhere',
  vr_publish_team_source_not_found: 'deleted',
  vr_publish_team_source_forbidden: 'notMember',
  vr_publish_organization_forbidden: 'notMember',
  vr_publish_team_source_asset_size_invalid: 'fileSize',
  vr_publish_asset_missing: 'missingFile',
  vr_publish_package_config_invalid: 'tooMuchText',
  vr_publish_package_limit_exceeded: 'tooLarge',
  vr_publish_package_manifest_too_large: 'tooLarge',
  vr_report_password_invalid: 'wrongCode',
  vr_report_password_required: 'wrongCode',
  vr_save_failed: 'unsaved',
  vr_files_left: 'filesLeft',
  vr_publish_tour_deleted: 'deleted',
  vr_publish_not_found: 'pageGone',
  vr_publish_disk_full: 'diskSpace',
  vr_publish_account_changed: 'account',
  vr_incremental_execution_account_changed: 'account',
  not_authenticated: 'signInAgain',
  network_unavailable: 'offline',
  vr_publish_server_unavailable: 'offline',
  vr_publish_team_source_asset_timeout: 'offline',
  vr_publish_prepare_uncertain: 'offline',
  vr_publish_finalize_uncertain: 'offline',
  vr_publish_cancel_uncertain: 'offline',
  vr_publish_prepare_response_uncertain: 'offline',
  vr_publish_finalize_response_uncertain: 'offline',
  vr_publish_recovery_response_uncertain: 'offline',
  vr_incremental_prepare_uncertain: 'offline',
  vr_incremental_presign_uncertain: 'offline',
  vr_incremental_complete_uncertain: 'offline',
  vr_incremental_prepare_response_uncertain: 'offline',
  vr_incremental_presign_response_uncertain: 'offline',
  vr_incremental_complete_response_uncertain: 'offline',
  vr_incremental_put_timeout: 'offline',
  vr_incremental_put_uncertain: 'offline',
  vr_incremental_status_unavailable: 'offline',
  vr_publish_operation_abandoned: 'ended',
  vr_publish_operation_manual_review: 'ended',
  vr_publish_operation_not_found: 'ended',
  vr_publish_operation_lineage_invalid: 'ended',
  vr_publish_recovery_lineage_conflict: 'ended',
  vr_publish_incremental_write_lease_invalid: 'ended',
  vr_incremental_publish_expired: 'ended',
  vr_incremental_publish_not_found: 'ended',
  vr_incremental_publish_write_lease_expiring: 'ended',
  vr_incremental_publish_write_lease_invalid: 'ended',
  vr_incremental_publish_write_lease_not_live: 'ended',
  vr_incremental_recovery_lineage_conflict: 'ended',
  vr_incremental_coordinator_server_lineage_missing: 'ended',
  vr_incremental_execution_recovery_lineage_changed: 'ended',
};

/** Returns the answer of a call. Throws an error with its code if the call failed. */
export function publishAnswerOf<Payload extends object>(answer: VrPublishReply<Payload>): { success: true } & Payload {
  // The code is preferred because the table is keyed by codes. The error field is the second
  // choice, and the last one is a code without an entry in the table, so it is handled like any
  // other unlisted code.
  if (!answer.success) throw codedError(answer.code ?? answer.error ?? 'vr_publish_desktop_failed');
  return answer;
}

/**
 * Checks own keys only. With a plain lookup, a code such as "constructor" would find an inherited
 * property and count as known.
 */
export const isKnownFailure = (code: string): boolean => Object.hasOwn(FAILURES, code);

/**
 * For example, vr_publish_slug_reserved gives slugTaken, and so the text
 * vrPublishing:failures.slugTaken. An unlisted code is passed on unchanged, together with the
 * neutral text to fall back on.
 */
export function publishFailureText(code: string): string {
  // This is false for an unlisted code, which selects the second branch below.
  const name = isKnownFailure(code) && FAILURES[code];
  return name
    ? i18n.t(`vrPublishing:failures.${name}`)
    : commonFailureTextOr(code, i18n.t('vrPublishing:failures.unknown'));
}

export async function copyLink(link: string): Promise<void> {
  // A refused clipboard write arrives here as false, so it leads to an error toast and not to a
  // rejected promise.
  const isCopied = await copyTextToClipboard(link);
  addToast({
    type: isCopied ? 'success' : 'error',
    message: i18n.t(isCopied ? 'vrPublishing:copied' : 'vrPublishing:copyFailed'),
  });
}

async function copyTextToClipboard(text: string): Promise<boolean> {
  // The second callback handles the rejection, for example when the browser denies access to the
  // clipboard. The reason is dropped, since the caller only needs to know whether it worked.
  return navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  );
}
