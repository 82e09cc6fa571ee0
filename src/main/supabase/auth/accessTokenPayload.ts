const MAX_PAYLOAD_LENGTH = 16_384;

/**
 * Returns the claims of an access token, or null if it can't be read. The signature is not verified, so use the claims
 * only to compare tokens or to reject one, never as proof of who the user is.
 */
export function decodeAccessTokenPayload(token: unknown): Record<string, unknown> | null {
  const parts = typeof token === 'string' ? token.split('.') : [];
  const [, payload = ''] = parts;
  if (parts.length !== 3 || payload.length > MAX_PAYLOAD_LENGTH) return null;
  try {
    const claims: unknown = JSON.parse(Buffer.from(payload, 'base64url').toString('utf8'));
    const isRecord = typeof claims === 'object' && claims !== null && !Array.isArray(claims);
    return isRecord ? (claims as Record<string, unknown>) : null;
  } catch {
    return null; // The token doesn't come from the back end.
  }
}
