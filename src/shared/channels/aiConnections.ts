import type { Call } from './form.ts';

/** An external AI program with access to the account, such as Claude or ChatGPT. */
export interface AiConnection {
  name: string;
  connectedAt?: string | null;
  lastUsedAt?: string | null;
}

export type AiConnectionsAnswer =
  { success: true; userId: string; connections: AiConnection[] } | { success: false; error: string };

/** `userId` is the account for which the page was opened. Requests are rejected if another account is signed in. */
export interface AiConnectionsCalls {
  'ai-connections:list': Call<{ userId?: string } | undefined, AiConnectionsAnswer>;
  /** Revokes the program's access to the account. */
  'ai-connections:revoke': Call<{ userId: string; name: string }, AiConnectionsAnswer>;
}
