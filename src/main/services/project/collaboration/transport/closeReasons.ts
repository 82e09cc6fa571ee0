/** The reasons for a failed or closed connection that are passed on to windows. */

const SAFE_PROVIDER_REASONS: ReadonlySet<unknown> = new Set([
  'collaboration-access-changed',
  'collaboration-access-denied',
  'collaboration-board-deleted',
  'collaboration-canvas-deleted',
  'collaboration-canvas-documents-off',
  'collaboration-document-invalid',
  'collaboration-not-initialized',
  'collaboration-protocol-invalid',
  'collaboration-reconnect-required',
  'collaboration-unavailable',
  'collaboration-update-required',
]);
const UNKNOWN_REASON = 'board_collaboration_authentication_failed';

/** Returns null for values that are not valid close codes. */
export function closeCodeOf(code: unknown): number | null {
  return typeof code === 'number' && Number.isInteger(code) && code >= 1_000 && code <= 4_999 ? code : null;
}

export function normalizeProviderReason(value: unknown): string {
  return SAFE_PROVIDER_REASONS.has(value) ? (value as string) : UNKNOWN_REASON;
}

export function normalizeConnectionError(value: unknown): string {
  const isOwnCode =
    typeof value === 'string' &&
    (value.startsWith('board_collaboration_') || value === 'project_write_account_changed');
  return isOwnCode ? value : normalizeProviderReason(value);
}
