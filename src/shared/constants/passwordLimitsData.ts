/** Holds where a password is chosen. Older accounts may have shorter ones, so signing in asks for none. */
export const ACCOUNT_PASSWORD_MIN_LENGTH = 8;
