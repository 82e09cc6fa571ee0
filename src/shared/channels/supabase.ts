import type { Unbuilt } from './form.ts';

export interface SupabaseCalls {
  'supabase:get-config': Unbuilt;
}
