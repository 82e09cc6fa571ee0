/** Stores the company details that an account uses in its estimates, including its seal. */
import type { PostgrestError } from '@supabase/supabase-js';
import {
  type EstimateBusinessProfile,
  normalizeEstimateBusinessProfile,
} from '../../../shared/pages/pageEstimateContract.ts';
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { getUserScopedDataContext } from '../../supabase/userDataClient.ts';

const TABLE = 'account_business_profiles';
/**
 * The only place that links profile fields to columns. Reading, writing and selecting are derived
 * from it, and the type demands a column for each field of the profile.
 */
const COLUMNS: Readonly<Record<keyof EstimateBusinessProfile, string>> = {
  name: 'name',
  ceo: 'ceo',
  regNo: 'reg_no',
  address: 'address',
  phone: 'phone',
  email: 'email',
  bizType: 'biz_type',
  bizItem: 'biz_item',
  seal: 'seal_image',
};
const FIELDS = Object.entries(COLUMNS) as [keyof EstimateBusinessProfile, string][];
/**
 * `join` without an argument puts commas between the names, as `select` expects: `name,ceo,reg_no`
 * and so on.
 */
const SELECTED = Object.values(COLUMNS).join();

/**
 * An account without a row is no error: `maybeSingle` then gives null, and so does `profile`.
 */
export async function getBusinessProfile(openAccount = getUserScopedDataContext) {
  const account = await openAccount();
  if (account.error !== undefined) return refusal(account.error);
  const { client, userId } = account;
  const { data, error } = await client.from(TABLE).select(SELECTED).eq('user_id', userId).limit(1).maybeSingle();
  if (error) return refusal(wordsOf(error) || 'business_profile_read_failed');
  return { success: true as const, userId, profile: data && profileOf(recordOf(data)) };
}

/**
 * Replaces the whole profile, because the row contains each column, not only the changed ones.
 */
export async function saveBusinessProfile(supplier: unknown, openAccount = getUserScopedDataContext) {
  const profile = normalizeEstimateBusinessProfile(supplier);
  const account = await openAccount();
  if (account.error !== undefined) return refusal(account.error);
  const { client, userId } = account;
  // Renames the fields for the table, so the value of `regNo` is stored under `reg_no`.
  const row = Object.fromEntries(FIELDS.map(([field, column]) => [column, profile[field]]));
  // The conflict on `user_id` turns a second save into an update, so an account keeps a single
  // row.
  const { data, error } = await client
    .from(TABLE)
    .upsert({ user_id: userId, ...row, updated_at: new Date().toISOString() }, { onConflict: 'user_id' })
    .select(SELECTED)
    .limit(1)
    .maybeSingle();
  if (error) return refusal(wordsOf(error) || 'business_profile_save_failed');
  // If the access rules refuse the write, no row is returned. That must not look like a successful save.
  if (!data) return refusal('business_profile_not_saved');
  // Built from the row that the database returned, so the caller sees what was stored, not what it
  // sent.
  return { success: true as const, userId, profile: profileOf(recordOf(data)) };
}

/**
 * Missing and null columns become empty texts before the profile is normalized.
 */
function profileOf(row: LooseRecord): EstimateBusinessProfile {
  return normalizeEstimateBusinessProfile(
    Object.fromEntries(FIELDS.map(([field, column]) => [field, row[column] ?? ''])),
  );
}

function wordsOf({ message }: PostgrestError): string {
  return message;
}

function refusal(error: string) {
  return { success: false as const, error };
}
