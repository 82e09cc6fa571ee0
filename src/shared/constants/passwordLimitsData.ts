/** Applies to new passwords only. Older accounts may have shorter ones, so the sign-in doesn't check the length. */
export const ACCOUNT_PASSWORD_MIN_LENGTH = 8;
