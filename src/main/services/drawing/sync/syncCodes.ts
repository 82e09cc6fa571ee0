/** Error codes of the server and the sync, and which of them are worth a retry. */
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';

export const ACCOUNT_CHANGED = 'drawing_document_account_changed';
export const SERVER_TIMEOUT = 'markup_server_timeout';
export const SERVER_UNAVAILABLE = 'markup_server_unavailable';
export const DOCUMENT_NOT_FOUND = 'markup_document_not_found';
export const PAGE_NOT_FOUND = 'drawing_document_page_not_found';
export const EDIT_FORBIDDEN = 'markup_edit_forbidden';
export const EDIT_LEASE_LOST = 'markup_edit_lease_lost';
export const SCOPE_UNSUPPORTED = 'markup_server_scope_unsupported';

const TRANSIENT_ERRORS = new Set([
  SERVER_TIMEOUT,
  SERVER_UNAVAILABLE,
  'markup_server_pull_incomplete',
  'markup_server_local_changed',
  'markup_server_page_missing',
  'markup_media_changed',
  EDIT_LEASE_LOST,
]);

/** The server did not answer. */
export const NO_ANSWER_CODES = [SERVER_TIMEOUT, 'network_unavailable'];

export function errorCode(failure: unknown): string {
  if (typeof failure === 'string' && failure) return failure;
  return codeOf(failure) ?? (messageOf(failure) || SERVER_UNAVAILABLE);
}

/**
 * Includes every error code of other services: a broken connection, a session that could not be refreshed, a full disk.
 */
export function isTransient(code: string): boolean {
  return !code.startsWith('markup_') || TRANSIENT_ERRORS.has(code);
}
