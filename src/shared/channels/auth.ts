import type { Call, Refusal } from './form.ts';

/** The part of the back end's user record that pages need. */
export interface SessionUser {
  id: string;
  email?: string;
  created_at?: string;
  user_metadata?: { [key: string]: unknown };
}

/** The session without the tokens that would allow pages to refresh it. */
export interface PageSession {
  access_token: string;
  expires_at?: number;
  user: SessionUser;
}

export interface ReauthRequired {
  userId: string;
  reason: string;
}

export interface SessionAnswer {
  ok: true;
  session: PageSession | null;
  user: SessionUser | null;
  reauthRequired: ReauthRequired | null;
  sessionIncarnation: number;
}

export interface SigninAnswer {
  ok: true;
  session: PageSession;
  user: SessionUser;
  sessionIncarnation: number;
  /** True if another user has signed in. The page then has to delete the data of the previous account. */
  userChanged: boolean;
}

export type SignupAnswer =
  | { ok: true; session: null; needsEmailConfirmation: true }
  | { ok: true; session: PageSession; user: SessionUser; needsEmailConfirmation: false };

export type SocialProvider = 'google' | 'kakao' | 'apple';

/** `error` is a code of this program, or the message of the back end. `code` is then the back end's code. */
export type AuthRefusal = Refusal & { code?: string };

type BrowserTrip = { ok: true; pendingBrowser: true } | AuthRefusal;
type Done = { ok: true } | AuthRefusal;
interface Credentials {
  email: string;
  password: string;
}

export interface ReauthState {
  ok: true;
  required: boolean;
  method: 'password' | SocialProvider | 'unsupported';
  providers: SocialProvider[];
  email: string | null;
  userId: string;
}

export type SelfDeleteAnswer =
  | {
      ok: true;
      requestId: string;
      status: 'accepted' | 'reconcile_required';
      replayed: boolean;
      reconcileRequired: boolean;
    }
  | {
      ok: false;
      code: string;
      status: number | null;
      /** True if it is unknown whether the server has processed the request. */
      mutationUncertain: boolean;
      retryWithSameIdempotencyKey: boolean;
    };

export interface AuthCalls {
  'auth:signup': Call<Credentials, SignupAnswer | AuthRefusal>;
  'auth:signin': Call<Credentials, SigninAnswer | AuthRefusal>;
  'auth:signin-google': Call<void, BrowserTrip>;
  'auth:signin-kakao': Call<void, BrowserTrip>;
  'auth:signin-apple': Call<void, BrowserTrip>;
  'auth:signout': Call<void, { ok: true; superseded?: true } | AuthRefusal>;
  'auth:force-signout': Call<
    { expectedUserId?: string; expectedSessionIncarnation?: number },
    { ok: true; forced: true } | AuthRefusal
  >;
  'auth:change-password': Call<{ currentPassword: string; newPassword: string }, Done>;
  'auth:get-reauth-state': Call<void, ReauthState | AuthRefusal>;
  'auth:reauthenticate-password': Call<
    { password: string },
    { ok: true } | (AuthRefusal & { retryAfterSeconds?: number })
  >;
  'auth:reauthenticate-oauth': Call<{ provider: SocialProvider }, BrowserTrip>;
  'auth:request-password-recovery': Call<{ email: string }, Done>;
  'auth:complete-password-recovery': Call<
    { recoveryId: string; newPassword: string; mfaCode?: string },
    { ok: true } | (AuthRefusal & { recoveryEnded?: true })
  >;
  'auth:cancel-password-recovery': Call<{ recoveryId: string }, { ok: true; recoveryEnded: true } | AuthRefusal>;
  'auth:get-self-delete-availability': Call<void, { enabled: boolean }>;
  'auth:request-self-delete': Call<{ confirmation: string; idempotencyKey: string }, SelfDeleteAnswer>;
  'auth:get-session': Call<void, SessionAnswer>;
  'auth:resend-confirmation': Call<{ email: string }, Done>;
  'auth:get-display-name': Call<void, { ok: true; displayName: string | null } | AuthRefusal>;
  'auth:update-display-name': Call<{ displayName: string }, { ok: true; displayName: string | null } | AuthRefusal>;
}

export type AccountCleanup =
  | { reason: 'user-changed'; userId: string }
  /** `hasUnsyncedEdits`: the main process has edits, for example of slides, that it could not send to the server. */
  | { reason: 'signout'; hasUnsyncedEdits?: boolean }
  | { reason: 'forced-signout' | 'account-deleted' };

export type OAuthComplete =
  | { ok: true; passwordRecovery: true; recoveryId: string }
  | (SigninAnswer & { passwordRecovery: false; reauth: boolean });

export interface OAuthFailure {
  error: string;
  message?: string;
  reauth: boolean;
}

export interface AuthEvents {
  'auth:cleanup-local': AccountCleanup;
  'auth:oauth-complete': OAuthComplete;
  'auth:oauth-error': OAuthFailure;
  'auth:reauth-required': { reason: string; userId: string | null; sessionIncarnation: number };
}
