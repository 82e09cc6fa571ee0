/**
 * Turns the error text of a failed load into a record that `pageLoads.ts` emits with
 * `did-fail-load`, by stripping the `net::` prefix and looking up the rest in a fixed table.
 */
const CODES: Readonly<Record<string, number>> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_INVALID_URL: -300,
  ERR_EMPTY_RESPONSE: -324,
  ERR_HTTP_RESPONSE_CODE_FAILURE: -379,
};

export interface LoadFailure {
  code: number;
  description: string;
  url: string;
  mainFrame: boolean;
}

/** The browser reports a name such as "net::ERR_CONNECTION_REFUSED"; the error page shows the number instead. */
export function loadFailure(errorText: string, url: string, mainFrame: boolean): LoadFailure {
  const description = errorText.replace(/^net::/, '');
  // A name outside the table gets -2, the same number as `ERR_FAILED`, so only `description` tells
  // the two apart.
  return { code: CODES[description] ?? -2, description, url, mainFrame };
}
