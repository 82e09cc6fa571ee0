/** What the sign-in flows remember from one call to the next. It starts empty at every start of the program. */
import type { User } from '@supabase/supabase-js';
import type { PasswordRecoveryHandle } from './passwordRecoverySession.ts';

export interface PasswordRecovery {
  recoveryId: string;
  handle: PasswordRecoveryHandle;
  user: User;
  /** Milliseconds since the epoch. */
  expiresAt: number;
  /** A completion is running. */
  inFlight: boolean;
}

export const authCoordinatorState = {
  activePasswordRecovery: null as PasswordRecovery | null,
};
