/** The purposes of write leases and the possible results of their writes. The server accepts no other values. */
export const ACCOUNT_WRITE_LEASE_OPERATIONS = Object.freeze([
  'asset_upload',
  'history_write',
  'paid_ai_enqueue',
  'project_write',
  'vr_publish',
  'vr_export',
] as const);
export const ACCOUNT_WRITE_LEASE_RELEASE_REASONS = Object.freeze(['completed', 'cancelled', 'failed'] as const);

export type WriteLeaseOperation = (typeof ACCOUNT_WRITE_LEASE_OPERATIONS)[number];
export type WriteLeaseReleaseReason = (typeof ACCOUNT_WRITE_LEASE_RELEASE_REASONS)[number];
