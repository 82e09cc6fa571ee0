/** Builds every path and body for the gallery server from validated values. */
import { z } from 'zod';
import { codedError } from '../../../shared/errors/codedError.ts';
import {
  GALLERY_AUTHOR_DISPLAYS,
  GALLERY_CATEGORIES,
  GALLERY_DESCRIPTION_MAX_CODE_POINTS,
  GALLERY_PAGE_LIMIT_DEFAULT,
  GALLERY_PAGE_LIMIT_MAX,
  GALLERY_TITLE_MAX_CODE_POINTS,
} from '../../../shared/gallery/gallery.ts';
import { hasExactKeys } from '../../../shared/records/looseValues.ts';
import { anyValue, wholeNumber } from '../../../shared/records/shapes.ts';

/**
 * Added by `buildSubmitBody` and not accepted from the request, where it would be a surplus key.
 */
export const GALLERY_CONSENT_VERSION = 'gallery-v2';
export const GALLERY_AVAILABILITY_PATH = '/api/gallery/availability';
export const GALLERY_SUBMIT_PATH = '/api/gallery/submissions';
export const GALLERY_OWN_LIST_PATH = '/api/gallery/submissions/mine';
const GALLERY_ITEMS_PATH = '/api/gallery/items';

/**
 * Shared with the validation of answers. The strings consist only of letters, digits, "_" and "-",
 * which lets the builders below insert them into paths and queries without escaping. Keep that in
 * mind when widening a pattern.
 */
export const galleryShapes = {
  id: z.string().regex(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/),
  historyId: z.string().regex(/^[\w-]{1,128}$/),
  snapshotHash: z.string().regex(/^[0-9a-f]{64}$/),
  cursor: z.string().regex(/^[\w-]{1,256}$/),
  version: wholeNumber(1, 2_147_483_647),
};

const { id, historyId, snapshotHash, cursor, version } = galleryShapes;
/**
 * Must list the same keys as `submission` below: the keys are compared before the schema is
 * applied.
 */
const SUBMIT_KEYS = [
  ...['idempotencyKey', 'historyId', 'expectedSnapshotHash', 'title', 'description', 'authorDisplay'],
  ...['showEngineSize', 'consentAccepted'],
];
/**
 * The normalizers throw coded errors inside the transforms, and Zod doesn't turn these into
 * parsing failures. That is how `gallery_title_too_long` gets past `checked` instead of becoming
 * `gallery_request_invalid`.
 */
const submission = z.strictObject({
  idempotencyKey: id,
  historyId,
  expectedSnapshotHash: snapshotHash,
  title: anyValue.transform(normalizeTitle),
  description: anyValue.transform(normalizeDescription),
  authorDisplay: z.enum(GALLERY_AUTHOR_DISPLAYS),
  showEngineSize: z.boolean(),
  consentAccepted: z.literal(true),
});
const withdrawal = z.strictObject({ submissionId: id, operationId: id, expectedVersion: version });
const like = z.strictObject({ id, liked: z.boolean() });
const page = {
  limit: wholeNumber(1, GALLERY_PAGE_LIMIT_MAX).nullish(),
  cursor: z.union([z.literal(''), cursor]).nullish(),
};
const ownPage = z.strictObject(page);
const publicPage = z.strictObject({ category: z.enum(['', ...GALLERY_CATEGORIES]).nullish(), ...page });

/**
 * The patterns are anchored at both ends and include the query. A full URL, an additional
 * parameter or a size other than "thumb" and "view" therefore doesn't match.
 */
const MEDIA_PATHS = [
  /^\/api\/gallery\/history\/[\w-]{1,128}\/preview\/(?:source|result)\?expectedSnapshotHash=[0-9a-f]{64}$/,
  /^\/api\/gallery\/submissions\/[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\/media\/(?:source|result)$/,
  /^\/api\/gallery\/items\/[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\/media\/(?:source|result)\?size=(?:thumb|view)$/,
];

/** Check the consent first: without it, nothing may be sent. */
export function buildSubmitBody(input: unknown) {
  if (!hasExactKeys(input, SUBMIT_KEYS)) throw invalid();
  // Stands before the schema, which would report missing consent only as
  // `gallery_request_invalid`.
  if ((input as { consentAccepted: unknown }).consentAccepted !== true) throw codedError('gallery_consent_required');
  return { ...checked(submission, input), consentVersion: GALLERY_CONSENT_VERSION };
}

export function buildWithdrawRequest(input: unknown) {
  // The id of the submission goes into the path, and `operationId` and `expectedVersion` remain as
  // the body.
  const { submissionId, ...body } = checked(withdrawal, input);
  return { path: `${GALLERY_SUBMIT_PATH}/${submissionId}/withdraw`, body };
}

export function buildLikeRequest(input: unknown) {
  const { id: itemId, liked } = checked(like, input);
  return { path: `${GALLERY_ITEMS_PATH}/${itemId}/like`, body: { liked } };
}

export function historyStatusPath(wanted: unknown): string {
  return `/api/gallery/history/${checked(historyId, wanted)}`;
}

export function ownListPath(input: unknown): string {
  return withQuery(GALLERY_OWN_LIST_PATH, checked(ownPage, input));
}

export function publicListPath(input: unknown): string {
  return withQuery(GALLERY_ITEMS_PATH, checked(publicPage, input));
}

export function publicDetailPath(itemId: unknown): string {
  return `${GALLERY_ITEMS_PATH}/${checked(id, itemId)}`;
}

/**
 * Accepts only the forms of paths that the server's answers contain, because the user's token is sent with the request.
 */
export function normalizeMediaPath(value: unknown): string {
  // Returns the value unchanged or throws; nothing is repaired. The validation of answers uses the
  // same check, so a path that was accepted there can be requested here.
  if (typeof value !== 'string' || !MEDIA_PATHS.some((path) => path.test(value))) throw invalid();
  return value;
}

/** Returns the title as a single line, or null if it is empty. */
export function normalizeTitle(value: unknown): string | null {
  // Trimming comes before the check for control characters, so " Loft\n" becomes "Loft" while
  // "a\nb" is refused. NFC comes before counting, so a letter with a separate accent counts once
  // where a combined form exists.
  const title = textOrNothing(value).normalize('NFC').trim();
  if (/[\p{Cc}\p{Zl}\p{Zp}]/u.test(title)) throw invalid();
  // Spreading the string counts code points, whereas `length` would count an emoji such as 🏠
  // twice.
  if ([...title].length > GALLERY_TITLE_MAX_CODE_POINTS) throw codedError('gallery_title_too_long');
  return title || null;
}

/** Normalizes line breaks to line feeds. */
export function normalizeDescription(value: unknown): string | null {
  // The order matters: "\r\n" becomes one line feed, and tabs become spaces before the ends are
  // trimmed. "\r\nA\tB\r\nC \n" thus gives "A B\nC".
  const description = textOrNothing(value)
    .normalize('NFC')
    .replace(/\r\n?/g, '\n')
    .replaceAll('\t', ' ')
    .replace(/^[ \n]+|[ \n]+$/g, '');
  // The double negation matches every control character except the line feed, the only one that a
  // description may keep.
  if (/[^\P{Cc}\n]|[\p{Zl}\p{Zp}]/u.test(description)) throw invalid();
  if ([...description].length > GALLERY_DESCRIPTION_MAX_CODE_POINTS) throw codedError('gallery_description_too_long');
  return description || null;
}

function textOrNothing(value: unknown): string {
  // Missing and null count as empty text. Other types are refused rather than converted, so the
  // number 5 doesn't become the title "5".
  if (value !== undefined && value !== null && typeof value !== 'string') throw invalid();
  return value ?? '';
}

/** The values contain no characters that need escaping in a URL. */
function withQuery(
  path: string,
  { limit, ...more }: { limit?: number | null; cursor?: string | null; category?: string | null },
) {
  const { category, cursor: from } = more;
  // The order of these keys is the order in the URL, and empty values are left out. Category
  // "adjust" and cursor "next" without a limit give `category=adjust&limit=30&cursor=next`.
  const query = { category, limit: limit ?? GALLERY_PAGE_LIMIT_DEFAULT, cursor: from };
  const given = Object.entries(query).flatMap(([key, value]) => (value ? [`${key}=${value}`] : []));
  return `${path}?${given.join('&')}`;
}

/**
 * Only failures that the schema reports become `gallery_request_invalid`; an error thrown by a
 * transform passes through with its own code.
 */
function checked<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const parsed = schema.safeParse(value);
  if (!parsed.success) throw invalid();
  return parsed.data;
}

function invalid() {
  return codedError('gallery_request_invalid');
}
