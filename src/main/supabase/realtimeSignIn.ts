import type { SupabaseClient } from '@supabase/supabase-js';
import { textOf } from '../../shared/records/looseValues.ts';
import type { AccountScope, AuthSessionProvider } from './auth/authSessionProvider.ts';
import { renewExpiringSession } from './auth/sessionRefresh.ts';

const RENEWAL_INTERVAL_MS = 15_000;

interface RealtimeSignIn {
  session: AuthSessionProvider;
  scope: AccountScope;
  client: SupabaseClient;
  /** The token that the client currently uses. */
  accessToken: string;
  onLost: (reason: 'account_changed' | 'channel_error') => void;
}

/**
 * Refreshes the tokens in time and sends them to the realtime server immediately, because the server closes a channel
 * when its token expires. Returns a function that stops this.
 */
export function forwardRefreshedTokens({ session, scope, client, accessToken, onLost }: RealtimeSignIn): () => void {
  let known = accessToken;
  const renewal = setInterval(renewExpiringSession, RENEWAL_INTERVAL_MS).unref();
  const forget = session.subscribeSessionChanges(() => {
    const token = textOf(session.getCurrentSession()?.access_token);
    if (!token || !session.isCurrentSessionUsable() || !session.isAccountScopeCurrent(scope)) {
      onLost('account_changed');
    } else if (token !== known) {
      known = token;
      client.realtime.setAuth(token).catch(() => onLost('channel_error'));
    }
  });
  return () => {
    clearInterval(renewal);
    forget();
  };
}
