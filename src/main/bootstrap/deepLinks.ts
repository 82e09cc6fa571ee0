/** Parses links with the program's own URL scheme. These functions have no access to windows or accounts. */

export const PROTOCOL = 'tarvexboard';
/**
 * Contains the slashes too, so an argument that merely begins with the scheme's name isn't taken
 * for a link.
 */
export const DEEP_LINK_PREFIX = `${PROTOCOL}://`;

/**
 * The anchors make the token the whole path; without them a longer token would be cut and
 * accepted.
 */
const INVITE_PATH = /^\/([A-Za-z0-9_-]{43})$/;

export interface OAuthCallbackTokens {
  access_token: string;
  refresh_token: string;
  type: string | null;
  provider_token?: string;
  provider_refresh_token?: string;
}

/**
 * `error` is never empty: if the link has just an error code, the code fills both fields.
 */
export interface OAuthCallbackError {
  error: string;
  error_code: string | null;
  type: string | null;
}

export function findDeepLinkArg(args: readonly unknown[] = []): string | undefined {
  return args.find((arg): arg is string => typeof arg === 'string' && arg.startsWith(DEEP_LINK_PREFIX));
}

export function parseLinkInviteDeepLink(link: unknown): { token: string } | null {
  const url = parseUrl(link);
  // `host` includes a port, so a link with one is refused as well. A link that can't be parsed
  // ends here too.
  if (url?.host !== 'invite' || url.username || url.password || url.hash || url.search) return null;
  const token = INVITE_PATH.exec(url.pathname)?.[1];
  return token ? { token } : null;
}

/** The server answers in the URL fragment. The query is used only if the fragment contains no answer. */
export function parseOAuthDeepLink(link: unknown): OAuthCallbackTokens | OAuthCallbackError | null {
  const url = parseUrl(link);
  if (url?.hostname !== 'auth') return null;
  const fragment = new URLSearchParams(url.hash.slice(1));
  let fields = readCallback(fragment);
  // A refresh token or type alone doesn't count as an answer, but it takes precedence over the
  // query's value when the two are merged.
  if (!fields.accessToken && !fields.error && !fields.errorCode) {
    const query = readCallback(url.searchParams);
    fields = {
      accessToken: query.accessToken,
      refreshToken: fields.refreshToken || query.refreshToken,
      error: query.error,
      errorCode: query.errorCode,
      type: fields.type || query.type,
    };
  }
  const { accessToken, refreshToken, error, errorCode } = fields;
  const type = fields.type || null;
  // Two tokens outweigh an error beside them. An access token alone, without an error, gives null.
  if (accessToken && refreshToken) {
    const providerToken = fragment.get('provider_token');
    const providerRefreshToken = fragment.get('provider_refresh_token');
    return {
      access_token: accessToken,
      refresh_token: refreshToken,
      type,
      ...(providerToken && { provider_token: providerToken }),
      ...(providerRefreshToken && { provider_refresh_token: providerRefreshToken }),
    };
  }
  const code = error || errorCode;
  return code ? { error: code, error_code: errorCode || null, type } : null;
}

function readCallback(parameters: URLSearchParams) {
  // Absent and empty parameters become the same empty string, so the checks above can test for
  // truth.
  const text = (name: string): string => parameters.get(name) ?? '';
  return {
    accessToken: text('access_token'),
    refreshToken: text('refresh_token'),
    error: text('error'),
    errorCode: text('error_code'),
    type: text('type'),
  };
}

function parseUrl(link: unknown): URL | null {
  // `URL.parse` returns null for an invalid address instead of throwing.
  const url = typeof link === 'string' ? URL.parse(link) : null;
  return url?.protocol === `${PROTOCOL}:` ? url : null;
}
