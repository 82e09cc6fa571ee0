import type { Call } from './form.ts';

export interface AuthCalls {
  'auth:signup': Call<unknown, unknown>;
  'auth:signin': Call<unknown, unknown>;
  'auth:signin-google': Call<unknown, unknown>;
  'auth:signin-kakao': Call<unknown, unknown>;
  'auth:signin-apple': Call<unknown, unknown>;
  'auth:signout': Call<unknown, unknown>;
  'auth:force-signout': Call<unknown, unknown>;
  'auth:change-password': Call<unknown, unknown>;
  'auth:get-reauth-state': Call<unknown, unknown>;
  'auth:reauthenticate-password': Call<unknown, unknown>;
  'auth:reauthenticate-oauth': Call<unknown, unknown>;
  'auth:request-password-recovery': Call<unknown, unknown>;
  'auth:complete-password-recovery': Call<unknown, unknown>;
  'auth:cancel-password-recovery': Call<unknown, unknown>;
  'auth:get-self-delete-availability': Call<unknown, unknown>;
  'auth:request-self-delete': Call<unknown, unknown>;
  'auth:get-session': Call<unknown, unknown>;
  'auth:resend-confirmation': Call<unknown, unknown>;
  'auth:get-display-name': Call<unknown, unknown>;
  'auth:update-display-name': Call<unknown, unknown>;
}

export interface AuthEvents {
  'auth:cleanup-local': unknown;
  'auth:oauth-complete': unknown;
  'auth:oauth-error': unknown;
  'auth:reauth-required': unknown;
}
