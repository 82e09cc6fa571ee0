import type { Call } from './form.ts';

/** An AI program that is signed in to the account, such as Claude or ChatGPT. */
export interface AiConnection {
  name: string;
  connectedAt?: string | null;
  lastUsedAt?: string | null;
}

export type AiConnectionsAnswer =
  { success: true; userId: string; connections: AiConnection[] } | { success: false; error: string };

/** `userId` is the account that the page was opened for; an answer for another one is refused. */
export interface AiConnectionsCalls {
  'ai-connections:list': Call<{ userId?: string } | undefined, AiConnectionsAnswer>;
  /** Signs the program out everywhere. */
  'ai-connections:revoke': Call<{ userId: string; name: string }, AiConnectionsAnswer>;
}
