import type { Unbuilt } from './form.ts';

export interface AiConnectionsCalls {
  'ai-connections:list': Unbuilt;
  'ai-connections:revoke': Unbuilt;
}
