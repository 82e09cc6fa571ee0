/** The name that collaborators see. Row-level security allows users to change only their own name. */

import type { AuthCalls } from '../../../shared/channels/auth.ts';
import { MAX_DISPLAY_NAME_LENGTH } from '../../../shared/limits.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import { getUserScopedDataContext } from '../../supabase/userDataClient.ts';

type DisplayNameAnswer = AuthCalls['auth:get-display-name']['answer'];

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
  // No row was updated. Without this error, this computer would show the new name and everybody else the old one.
  if (!data) return { ok: false, error: 'profile_not_found' };
  return { ok: true, displayName: data.display_name ?? null };
}

/** An empty name becomes null, which shows the generic label. */
export function normalizeDisplayName(value: unknown): { valid: true; displayName: string | null } | { valid: false } {
  if (value === null || value === undefined) return { valid: true, displayName: null };
  if (typeof value !== 'string') return { valid: false };
  const name = value.replace(/\s+/g, ' ').trim();
  if (name.length > MAX_DISPLAY_NAME_LENGTH || /[\u0000-\u001f\u007f]/.test(name)) return { valid: false };
  return { valid: true, displayName: name || null };
}
