/**
 * Explains failures that don't depend on what the user did: a lost connection, an expired session, a full disk. Tables
 * of messages use this for codes that they don't list, before their neutral text.
 */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { i18n } from '../../locales/index.ts';

export type CommonFailure =
  'diskFull' | 'offline' | 'serverBusy' | 'signInAgain' | 'storageFull' | 'teamStorageFull' | 'updateNeeded';

/** Name the network only if the network or the session check has failed. */
export const COMMON_FAILURES: Readonly<Record<string, CommonFailure>> = {
  EDQUOT: 'diskFull',
  ENOSPC: 'diskFull',
  // The release of an earlier lease could not be written to the disk.
  account_write_lease_release_pending: 'diskFull',
  personal_storage_quota_exceeded: 'storageFull',
  project_quota_exceeded: 'storageFull',
  team_storage_quota_exceeded: 'teamStorageFull',
  auth_required: 'signInAgain',
  auth_session_expired: 'signInAgain',
  no_remote_session: 'signInAgain',
  not_authenticated: 'signInAgain',
  PGRST301: 'signInAgain',
  'JWT expired': 'signInAgain',
  app_update_required: 'updateNeeded',
  http_500: 'serverBusy',
  http_502: 'serverBusy',
  http_503: 'serverBusy',
  http_504: 'serverBusy',
  invalid_server_response: 'serverBusy',
  // Every change starts with a lease from the server.
  account_write_lease_acquire_failed: 'offline',
  account_write_lease_acquire_uncertain: 'offline',
  account_write_lease_auth_unusable: 'offline',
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
  'TypeError: fetch failed': 'offline',
  'fetch failed': 'offline',
};

/**
 * The code can be a general one, for example of the database. The code of the cause is then in the message, or for
 * stored images in `failureCode`.
 */
export function commonFailureOf(error: unknown): CommonFailure | null {
  const { failureCode } = recordOf(error);
  const known = [codeOf(error), messageOf(error), failureCode].find(
    (code) => typeof code === 'string' && Object.hasOwn(COMMON_FAILURES, code),
  );
  return COMMON_FAILURES[String(known)] ?? null;
}

export function commonFailureKeyOf(error: unknown): `common:changeFailures.${CommonFailure}` | null {
  const failure = commonFailureOf(error);
  return failure && `common:changeFailures.${failure}`;
}

/** Returns the text for a common failure. For all others, returns the given text. */
export function commonFailureTextOr(error: unknown, otherwise: string): string {
  const key = commonFailureKeyOf(error);
  return key ? i18n.t(key) : otherwise;
}
