/**
 * Validates the answers of the gallery server. An invalid answer is rejected as a whole, an invalid entry of a list is left
 * out, and unknown fields are removed.
 */

import { z } from 'zod';
import { codedError } from '../../../shared/errors/codedError.ts';
import {
  GALLERY_AUTHOR_DISPLAYS,
  GALLERY_END_ACTORS,
  GALLERY_INELIGIBLE_REASONS,
  GALLERY_PAGE_LIMIT_MAX,
  GALLERY_PUBLIC_OPTION_KEYS,
  GALLERY_REJECTION_CODES,
  GALLERY_STATUSES,
  type GalleryAvailability,
  type GalleryEligibility,
  type GalleryLikeState,
  type GalleryOwnerSubmission,
  type GalleryPage,
  type GalleryPublicItem,
  type GallerySubmissionResult,
} from '../../../shared/gallery/gallery.ts';
import {
  galleryDescription as description,
  galleryLabel as label,
  textUpTo,
} from '../../../shared/gallery/galleryTexts.ts';
import { wholeNumber } from '../../../shared/records/shapes.ts';
import { listOfValid } from '../../../shared/records/validEntries.ts';
import { galleryShapes, normalizeMediaPath } from './galleryRequests.ts';

const REJECTION_TEXT_MAX = 500;

/** The server treats a missing value and null alike. */
const orNull = <Shape extends z.ZodType>(shape: Shape) => shape.nullish().transform((value) => value ?? null);

/**
 * Checked by form and not against `GALLERY_CATEGORIES`, so an answer with a category that this
 * program doesn't know remains valid.
 */
const category = z.string().regex(/^[a-z][a-z0-9_]{0,39}$/);
const toolKey = z.string().regex(/^[A-Za-z][A-Za-z0-9]{0,39}$/);
/**
 * Only UTC times with a final "Z" are accepted, with up to six decimals of a second. An offset
 * such as "+02:00" is refused.
 */
const time = z.string().regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,6})?Z$/);
const optionId = z.string().regex(/^[A-Za-z0-9][\w.:-]{0,63}$/);
const count = wholeNumber()
  .nullish()
  .transform((value) => value ?? 0);
/**
 * Never fails: whatever is not exactly `true`, such as 1, "true" or a missing value, counts as
 * false.
 */
const saysTrue = z
  .unknown()
  .optional()
  .transform((value) => value === true);
const mediaPath = z.string().refine(isMediaPath);
const mediaPair = z.object({ source: orNull(mediaPath), result: orNull(mediaPath) });
/**
 * Options with unknown keys are dropped, and if none is left the result is null rather than an
 * empty object. A known key with a malformed value makes the record invalid.
 */
const publicOptions = orNull(
  z
    .object(Object.fromEntries(GALLERY_PUBLIC_OPTION_KEYS.map((key) => [key, optionId.optional()])))
    .transform((options) => (Object.keys(options).length > 0 ? options : null)),
);

/** Fields that a submission, its preview and the published item have in common. */
const generation = {
  category: orNull(category),
  toolKey: orNull(toolKey),
  engineLabel: orNull(label),
  sizeLabel: orNull(label),
  publicOptions,
};

/**
 * Any other contract version makes the answer invalid, even if all the fields are there.
 */
const availability = z.object({
  contractVersion: z.literal(1),
  canSubmit: z.boolean(),
  canManageOwn: z.boolean(),
  publicReadEnabled: z.boolean(),
});

const rejection = z.object({
  code: z.enum(GALLERY_REJECTION_CODES),
  text: orNull(textUpTo(REJECTION_TEXT_MAX)),
});
/**
 * `rejection` stays unknown at first because it is parsed only for the status "rejected". A
 * malformed one on a pending submission is thus harmless, while a rejected submission needs a
 * known code.
 */
const ownerSubmission = z
  .object({
    id: galleryShapes.id,
    historyId: galleryShapes.historyId,
    status: z.enum(GALLERY_STATUSES),
    version: galleryShapes.version,
    title: orNull(label),
    hasSource: z.boolean(),
    authorDisplay: orNull(z.enum(GALLERY_AUTHOR_DISPLAYS)),
    authorName: orNull(label),
    showEngineSize: z.boolean(),
    description: orNull(description),
    likeCount: count,
    rejection: z.unknown().optional(),
    endedBy: orNull(z.enum(GALLERY_END_ACTORS)),
    createdAt: orNull(time),
    approvedAt: orNull(time),
    endedAt: orNull(time),
    media: orNull(mediaPair),
    ...generation,
  })
  // Only a rejected submission has a rejection, whatever else the server sent.
  .transform((submission) => ({
    ...submission,
    rejection: submission.status === 'rejected' ? rejection.parse(submission.rejection) : null,
  }));
const submissionResult = z.object({ submission: ownerSubmission, replayed: saysTrue });

/**
 * Checks the fields one by one. Whether hash, source and preview agree is decided in
 * `normalizeEligibility`, which also knows the requested entry.
 */
const eligibility = z.object({
  contractVersion: z.literal(1),
  eligible: z.boolean(),
  reason: orNull(z.enum(GALLERY_INELIGIBLE_REASONS)),
  hasSource: orNull(z.boolean()),
  authorPreview: z.object({ nickname: orNull(label) }),
  expectedSnapshotHash: orNull(galleryShapes.snapshotHash),
  preview: orNull(mediaPair),
  submission: orNull(ownerSubmission),
  ...generation,
});

/**
 * Two rules go beyond the single fields: an anonymous author must not have a name, and the media
 * paths must be exactly those of this item. The paths are plain strings here because the
 * comparison is stricter than `mediaPath`.
 */
const publicItem = z
  .object({
    id: galleryShapes.id,
    toolName: label,
    title: orNull(label),
    author: z.object({ display: z.enum(GALLERY_AUTHOR_DISPLAYS), name: orNull(label) }),
    hasSource: z.boolean(),
    description: orNull(description),
    likeCount: count,
    likedByMe: saysTrue,
    approvedAt: orNull(time),
    media: z.object({ thumb: z.string(), source: orNull(z.string()), result: z.string() }),
    ...generation,
  })
  .refine(({ author }) => author.display !== 'anonymous' || author.name === null)
  .refine(({ id, hasSource, media }) => {
    const path = (role: string, size: string) => `/api/gallery/items/${id}/media/${role}?size=${size}`;
    // Ties the source to `hasSource`: with false the source must be null, with true it must be the
    // path in view size. The thumbnail is always made from the result.
    const source = hasSource ? path('source', 'view') : null;
    return (
      media.thumb === path('result', 'thumb') && media.result === path('result', 'view') && media.source === source
    );
  });

/**
 * Leniency applies to the entries alone. A malformed `nextCursor` makes the whole page invalid,
 * and a missing one becomes null.
 */
const pageOf = <Item extends z.ZodType>(item: Item) =>
  z.object({ items: listOfValid(item, GALLERY_PAGE_LIMIT_MAX), nextCursor: orNull(galleryShapes.cursor) });
const ownList = pageOf(ownerSubmission);
const publicList = pageOf(publicItem);
const publicDetail = z.object({ item: publicItem });
/**
 * Here `likedByMe` must be a boolean, unlike in a public item, where a missing value counts as
 * false.
 */
const likeState = z.object({ likeCount: count, likedByMe: z.boolean() });

export const normalizeAvailability = (answer: unknown): GalleryAvailability => read(availability, answer);
export const normalizeSubmissionResult = (answer: unknown): GallerySubmissionResult => read(submissionResult, answer);
export const normalizeOwnList = (answer: unknown): GalleryPage<GalleryOwnerSubmission> => read(ownList, answer);
export const normalizePublicList = (answer: unknown): GalleryPage<GalleryPublicItem> => read(publicList, answer);
export const normalizeLikeState = (answer: unknown): GalleryLikeState => read(likeState, answer);

export function normalizePublicDetail(answer: unknown, itemId: string): GalleryPublicItem {
  const { item } = read(publicDetail, answer);
  // An answer can be valid and still describe another item, which must not be shown for the
  // requested one.
  if (item.id !== itemId) throw invalid();
  return item;
}

/** Checks that a preview belongs to the requested entry. */
export function normalizeEligibility(answer: unknown, historyId: string): GalleryEligibility {
  const status = read(eligibility, answer);
  const { eligible, expectedSnapshotHash: hash, preview, hasSource } = status;
  // With a null hash this would contain the text "null", but the paths are compared only after the
  // hash was found not to be null.
  const path = (role: string) => `/api/gallery/history/${historyId}/preview/${role}?expectedSnapshotHash=${hash}`;
  // An eligible entry needs a hash, a known `hasSource` and the exact preview paths; a source path
  // with `hasSource: false` is refused. An entry that isn't eligible must have neither hash nor
  // preview. Missing values are already null here, so comparing with null is enough.
  const isWhole = eligible
    ? hash !== null &&
      hasSource !== null &&
      preview?.result === path('result') &&
      preview.source === (hasSource ? path('source') : null)
    : hash === null && preview === null;
  if (!isWhole) throw invalid();
  return status;
}

/**
 * Replaces every parsing error, including one thrown inside a transform, with the single code
 * `gallery_response_invalid`.
 */
function read<Schema extends z.ZodType>(schema: Schema, answer: unknown): z.output<Schema> {
  try {
    return schema.parse(answer);
  } catch {
    throw invalid();
  }
}

/**
 * `normalizeMediaPath` throws its own request error, but `refine` needs a boolean so that a wrong
 * path counts as an invalid field of the answer.
 */
function isMediaPath(path: string): boolean {
  try {
    return normalizeMediaPath(path) === path;
  } catch {
    return false;
  }
}

function invalid() {
  return codedError('gallery_response_invalid');
}
