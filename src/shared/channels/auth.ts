import type { Unbuilt } from './form.ts';

export interface AuthCalls {
  'auth:signup': Unbuilt;
  'auth:signin': Unbuilt;
  'auth:signin-google': Unbuilt;
  'auth:signin-kakao': Unbuilt;
  'auth:signin-apple': Unbuilt;
  'auth:signout': Unbuilt;
  'auth:force-signout': Unbuilt;
  'auth:change-password': Unbuilt;
  'auth:get-reauth-state': Unbuilt;
  'auth:reauthenticate-password': Unbuilt;
  'auth:reauthenticate-oauth': Unbuilt;
  'auth:request-password-recovery': Unbuilt;
  'auth:complete-password-recovery': Unbuilt;
  'auth:cancel-password-recovery': Unbuilt;
  'auth:get-self-delete-availability': Unbuilt;
  'auth:request-self-delete': Unbuilt;
  'auth:get-session': Unbuilt;
  'auth:resend-confirmation': Unbuilt;
  'auth:get-display-name': Unbuilt;
  'auth:update-display-name': Unbuilt;
}

export interface AuthEvents {
  'auth:cleanup-local': unknown;
  'auth:oauth-complete': unknown;
  'auth:oauth-error': unknown;
  'auth:reauth-required': unknown;
}
