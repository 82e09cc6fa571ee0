import type { Call } from './form.ts';

export interface SupabaseCalls {
  /** The back end's public address and key; empty texts where none is configured. */
  'supabase:get-config': Call<void, { ok: true; url: string; anonKey: string }>;
}
