/** Reads request ids and usage from the answers of Gemini. Header values are never logged. */
import { firstPresent, isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';

/** In order of preference. */
export const GEMINI_REQUEST_ID_HEADERS = [
  'x-request-id',
  'x-goog-request-id',
  'x-google-request-id',
  'x-cloud-trace-context',
] as const;

/**
 * Returns names without their values, which makes the list fit for the log. Anything that is not
 * an object gives an empty list.
 */
export function listHeaderKeys(headers: unknown): string[] {
  if (!headers || typeof headers !== 'object') return [];
  if (headers instanceof Headers) return [...headers.keys()];
  // Covers a Map or a list of pairs. Entries that are not pairs turn into empty text and are
  // filtered out.
  if (isIterable(headers))
    return [...headers].map((pair) => String(Array.isArray(pair) ? pair[0] : '')).filter(Boolean);
  return Object.keys(headers);
}

/**
 * Looks a header up in a `Headers` object, a Map, a list of pairs or a plain object. An empty
 * value counts as missing and gives null.
 */
export function getHeaderValue(headers: unknown, name: string): string | null {
  if (!headers || typeof headers !== 'object') return null;
  if ('get' in headers && typeof headers.get === 'function') {
    // `Headers` ignores case but a Map does not, so the lowercase name is tried as well.
    return headers.get(name) || headers.get(name.toLowerCase()) || null;
  }
  const pairs = isIterable(headers) ? [...headers] : Object.entries(headers);
  // Lowercases both sides, so `{ 'X-Request-Id': 'r1' }` is found under `x-request-id`.
  const found = pairs.find((pair) => Array.isArray(pair) && String(pair[0]).toLowerCase() === name.toLowerCase());
  const value = Array.isArray(found) ? found[1] : null;
  return value ? String(value) : null;
}

/**
 * The `in` operator throws on primitive values, so callers have to rule those out first, as both
 * do.
 */
function isIterable(value: object): value is Iterable<unknown> {
  return Symbol.iterator in value;
}

/** For answers of Google's client, which includes the HTTP response. */
export function extractGeminiResponseMetadata(result: unknown) {
  const { sdkHttpResponse } = recordOf(result);
  const { headers = null } = recordOf(sdkHttpResponse);
  // Separates the id from the other facts, so that the log below receives only whether an id was
  // present and not the id itself.
  const { requestId, ...facts } = extractGeminiRestResponseMetadata(result, headers);
  const { responseIdPresent, headerRequestIdPresent, headerKeys, usageMetadata, modelVersion } = facts;
  console.log('[render] Gemini response metadata:', {
    responseIdPresent,
    headersPresent: Boolean(headers),
    headerKeys,
    headerRequestIdPresent,
  });
  return {
    requestId,
    providerOutput: {
      responseIdPresent,
      headerRequestIdPresent,
      headerKeys,
      requestIdMissing: requestId === null,
      usageMetadata,
      modelVersion,
    },
  };
}

/**
 * Prefers the id in the body and falls back to the first header in the preference list that has a
 * value. If both exist, the body's id is returned, while `headerRequestIdPresent` still reports
 * the header.
 */
export function extractGeminiRestResponseMetadata(data: unknown, headers: unknown) {
  // A body that is not a record, such as null, counts as empty, so the headers can still supply
  // the id.
  const answer: LooseRecord = isRecord(data) ? data : {};
  const responseId = firstPresent(answer.responseId, answer.response_id);
  const headerId = GEMINI_REQUEST_ID_HEADERS.map((name) => getHeaderValue(headers, name)).find(Boolean);
  const requestId = firstPresent(responseId, headerId);
  return {
    requestId: requestId ? String(requestId) : null,
    responseIdPresent: Boolean(responseId),
    headerRequestIdPresent: Boolean(headerId),
    headerKeys: listHeaderKeys(headers),
    modelVersion: answer.modelVersion ?? null,
    usageMetadata: answer.usageMetadata ?? null,
  };
}
