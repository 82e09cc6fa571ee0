/**
 * Persists every write lease of the account before each remote step. Without it, a crash, a forced exit or a lost
 * connection could leave a lease open on the server that this computer knows nothing about.
 */
import { z } from 'zod';
import { ACCOUNT_WRITE_LEASE_RELEASE_REASONS } from '../../../shared/constants/writeLeases.ts';
import { canonicalTime, releaseCapability, uuid } from '../../../shared/records/shapes.ts';
import {
  createLeaseRecoveryJournal,
  type LeaseJournalKind,
  type LeaseJournalLocation,
  type LeaseRecoveryJournal,
} from '../../utils/leaseRecoveryJournal.ts';

export const JOURNAL_VERSION = 1;
export const JOURNAL_DIR_NAME = 'account-write-lease-recovery';

/** The kinds of writes that this journal records. Other operations have their own journals. */
export const JOURNALED_OPERATIONS = ['project_write', 'history_write', 'asset_upload'] as const;
/**
 * Derived from the list above, which also feeds the schema's enum, so an operation added there is
 * accepted by the type and by the parser together.
 */
export type JournaledOperation = (typeof JOURNALED_OPERATIONS)[number];

const identity = {
  userId: uuid,
  writeId: uuid,
  operation: z.enum(JOURNALED_OPERATIONS),
  createdAt: canonicalTime,
};
const grant = { releaseCapability, expiresAt: canonicalTime };
/**
 * A record with any other version fails to parse. Raising JOURNAL_VERSION therefore makes records
 * that are already on disk unreadable to this schema.
 */
const version = z.literal(JOURNAL_VERSION);

/**
 * The state decides which fields must be present. A prepared record is written before the server
 * is asked, so it has no capability or expiry yet; acquired adds both from the server's grant, and
 * releasing also needs a reason. Strict objects refuse extra keys, so a prepared record that
 * carries a releaseCapability is invalid.
 */
const record = z.discriminatedUnion('state', [
  z.strictObject({ version, state: z.literal('prepared'), ...identity }),
  z.strictObject({ version, state: z.literal('acquired'), ...identity, ...grant }),
  z.strictObject({
    version,
    state: z.literal('releasing'),
    ...identity,
    ...grant,
    releaseReason: z.enum(ACCOUNT_WRITE_LEASE_RELEASE_REASONS),
  }),
]);

/**
 * The record types are inferred from the schema and narrowed by state, so a change to the schema
 * reaches the code that builds and promotes records.
 */
export type WriteLeaseJournalRecord = z.output<typeof record>;
export type PreparedRecord = Extract<WriteLeaseJournalRecord, { state: 'prepared' }>;
export type AcquiredRecord = Extract<WriteLeaseJournalRecord, { state: 'acquired' }>;
export type ReleasingRecord = Extract<WriteLeaseJournalRecord, { state: 'releasing' }>;

export type AccountWriteLeaseRecoveryJournal = LeaseRecoveryJournal<WriteLeaseJournalRecord>;

/**
 * Describes this journal to the shared implementation. The key lists repeat the schema's field
 * groups: identityKeys is version plus the identity fields, and grantKeys is the grant fields.
 * Keep them in step when a field is added to either group.
 */
const KIND: LeaseJournalKind<WriteLeaseJournalRecord> = {
  folderName: JOURNAL_DIR_NAME,
  record,
  identityKeys: ['version', 'userId', 'writeId', 'operation', 'createdAt'],
  grantKeys: ['releaseCapability', 'expiresAt'],
  codes: {
    baseInvalid: 'account_write_lease_journal_base_invalid',
    invalid: 'account_write_lease_journal_invalid',
    directoryUnsafe: 'account_write_lease_journal_directory_unsafe',
    userInvalid: 'account_write_lease_journal_user_invalid',
    pathInvalid: 'account_write_lease_journal_path_invalid',
    fileUnsafe: 'account_write_lease_journal_file_unsafe',
    corrupt: 'account_write_lease_journal_corrupt',
    conflict: 'account_write_lease_journal_conflict',
    transitionInvalid: 'account_write_lease_journal_transition_invalid',
  },
};

export function createAccountWriteLeaseRecoveryJournal(place: LeaseJournalLocation): AccountWriteLeaseRecoveryJournal {
  return createLeaseRecoveryJournal(KIND, place);
}
