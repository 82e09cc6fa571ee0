import type { Call } from './form.ts';

export interface AiConnectionsCalls {
  'ai-connections:list': Call<unknown, unknown>;
  'ai-connections:revoke': Call<unknown, unknown>;
}
