/** Errors of the sign-in service: the HTTP status, and the text that clients show or compare. */
const REFUSALS = {
  validation_failed: [400, 'The request is not valid'],
  invalid_credentials: [400, 'Invalid login credentials'],
  email_not_confirmed: [400, 'Email not confirmed'],
  email_address_invalid: [400, 'Unable to validate email address: invalid format'],
  refresh_token_not_found: [400, 'Invalid Refresh Token: Refresh Token Not Found'],
  refresh_token_already_used: [400, 'Invalid Refresh Token: Already Used'],
  no_authorization: [401, 'This endpoint requires a valid Bearer token'],
  insufficient_aal: [401, 'AAL2 session is required to update email or password when MFA is enabled.'],
  bad_jwt: [403, 'invalid JWT'],
  session_not_found: [403, 'Session from session_id claim in JWT does not exist'],
  otp_expired: [403, 'Email link is invalid or has expired'],
  flow_state_not_found: [404, 'invalid flow state, no valid flow state found'],
  mfa_factor_not_found: [404, 'Factor not found'],
  not_found: [404, 'The sign-in service does not offer this'],
  same_password: [422, 'New password should be different from the old password.'],
  weak_password: [422, 'Password should be at least 6 characters.'],
  mfa_factor_name_conflict: [422, 'A factor with the same friendly name for this user already exists'],
  mfa_challenge_expired: [
    422,
    'MFA challenge has expired, verify against another challenge or create a new challenge.',
  ],
  mfa_verification_failed: [422, 'Invalid TOTP code entered'],
  over_request_rate_limit: [429, 'Request rate limit reached'],
} as const;

export type SignInErrorCode = keyof typeof REFUSALS;

export class SignInError extends Error {
  readonly code: SignInErrorCode;
  readonly status: number;

  constructor(code: SignInErrorCode, message: string = REFUSALS[code][1]) {
    super(message);
    this.code = code;
    this.status = REFUSALS[code][0];
  }
}
