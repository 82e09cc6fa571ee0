/** What a write lease is taken for, and how its write ended. The server knows no others. */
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
