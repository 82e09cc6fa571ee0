/** Why a close was refused, in the few situations that a person can tell apart. Both sides word them from here. */
export type CloseBlockedSituation =
  | 'savePending'
  | 'rendererUnresponsive'
  | 'collaborationSyncPending'
  | 'imagePreparationPending'
  | 'unsavableChanges'
  | 'boardNotLoaded'
  | 'localWriteFailed'
  | 'accountChanged'
  | 'leaseWritePending'
  | 'leaseHandoffFailed';

/** Refusal code to situation. A code that is missing here says no more than that saving has not been confirmed. */
export const closeBlockedSituations = {
  // The main process could not reach the page.
  window_close_renderer_timeout: 'rendererUnresponsive',
  window_close_request_failed: 'rendererUnresponsive',
  // The page refused.
  close_collaboration_sync_pending: 'collaborationSyncPending',
  close_image_preparation_pending: 'imagePreparationPending',
  close_unsavable_changes: 'unsavableChanges',
  close_board_not_loaded: 'boardNotLoaded',
  close_local_serialize_failed: 'localWriteFailed',
  close_local_write_failed: 'localWriteFailed',
  close_account_scope_changed: 'accountChanged',
  // The main process could not hand the account's write leases back.
  account_write_lease_renderer_fence_stale: 'accountChanged',
  account_write_lease_shutdown_write_pending: 'leaseWritePending',
  account_write_lease_shutdown_handoff_failed: 'leaseHandoffFailed',
} as const satisfies Readonly<Record<string, CloseBlockedSituation>>;

export function closeBlockedSituationFor(code: string): CloseBlockedSituation {
  return Object.hasOwn(closeBlockedSituations, code)
    ? closeBlockedSituations[code as keyof typeof closeBlockedSituations]
    : 'savePending';
}
