const MAX_PAYLOAD_LENGTH = 16_384;

/**
 * What an access token says of itself, or null. Nothing is verified here: it may tell tokens apart or refuse one, never
 * prove who somebody is.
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
    return null; // Not a token of the back end.
  }
}
