/** The name under which collaborators see the account. Row security lets a user rename nobody else. */

import type { AuthCalls } from '../../../shared/channels/auth.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import { getUserScopedDataContext } from '../../supabase/userDataClient.ts';

type DisplayNameAnswer = AuthCalls['auth:get-display-name']['answer'];

/** The column's own limit, in UTF-16 code units. */
export const DISPLAY_NAME_MAX_LENGTH = 120;

export async function handleGetDisplayName(): Promise<DisplayNameAnswer> {
  const context = await getUserScopedDataContext();
  if (context.error) return { ok: false, error: context.error };
  const { data, error } = await context.client
    .from('profiles')
    .select('display_name')
    .eq('id', context.userId)
    .maybeSingle();
  if (error) return { ok: false, error: errorTextForPage(error, 'display_name_read_failed') };
  return { ok: true, displayName: data?.display_name ?? null };
}

export async function handleUpdateDisplayName(payload?: { displayName?: unknown }): Promise<DisplayNameAnswer> {
  const name = normalizeDisplayName(payload?.displayName);
  if (!name.valid) return { ok: false, error: 'display_name_invalid' };
  const context = await getUserScopedDataContext();
  if (context.error) return { ok: false, error: context.error };
  const { data, error } = await context.client
    .from('profiles')
    .update({ display_name: name.displayName })
    .eq('id', context.userId)
    .select('id, display_name')
    .maybeSingle();
  if (error) return { ok: false, error: errorTextForPage(error, 'display_name_update_failed') };
  // Without a row nothing was written: this computer would show the new name, and everybody else the old one.
  if (!data) return { ok: false, error: 'profile_not_found' };
  return { ok: true, displayName: data.display_name ?? null };
}

/** Null goes back to the generic label; an empty name is never stored. */
export function normalizeDisplayName(value: unknown): { valid: true; displayName: string | null } | { valid: false } {
  if (value === null || value === undefined) return { valid: true, displayName: null };
  if (typeof value !== 'string') return { valid: false };
  const name = value.replace(/\s+/g, ' ').trim();
  if (name.length > DISPLAY_NAME_MAX_LENGTH || /[\u0000-\u001f\u007f]/.test(name)) return { valid: false };
  return { valid: true, displayName: name || null };
}
