import type { Call } from './form.ts';

export interface SupabaseCalls {
  /** The public address and key of the back end, or empty strings if none is configured. */
  'supabase:get-config': Call<void, { ok: true; url: string; anonKey: string }>;
}
