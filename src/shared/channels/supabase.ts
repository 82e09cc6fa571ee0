import type { Call } from './form.ts';

export interface SupabaseCalls {
  'supabase:get-config': Call<unknown, unknown>;
}
