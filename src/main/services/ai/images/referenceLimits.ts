/** Checks which additional images a request may contain, and how many. */
import { PRODUCTS } from '../../../../shared/ai/featureNameRegistry.ts';
import {
  IMG_EDIT_MAX_EDIT_REQUESTS,
  IMG_EDIT_MAX_REFERENCE_IMAGES,
  type ImageEditFeature,
} from '../../../../shared/ai/imageEditFeaturePolicy.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, textOf } from '../../../../shared/records/looseValues.ts';

/** Real references. The asset store may have a copy of them that is already prepared for the provider. */
const CANONICAL_REFERENCE_IMAGE_ROLES = [
  'surface-reference',
  'request-reference',
  'preset-reference',
  'global-reference',
  'reference',
];
/**
 * Masks and previews join the real references here. They use up the textToImage limit, but not the
 * imgEdit total, which counts canonical references.
 */
const PROVIDER_INPUT_IMAGE_ROLES = [
  ...CANONICAL_REFERENCE_IMAGE_ROLES,
  'annotated-selection',
  'material-composite-mask',
  'material-mask',
  'material-preview',
  'manual-edit-mask',
  'people-placement-mask',
];
const MAX_TEXT_TO_IMAGE_REFERENCE_IMAGES = 2;
/**
 * The sum lets global and area references reach their own limits at the same time. The other
 * canonical roles have no limit of their own, so they share this total.
 */
const IMG_EDIT_MAX_TOTAL_REFERENCE_IMAGES = IMG_EDIT_MAX_REFERENCE_IMAGES + IMG_EDIT_MAX_EDIT_REQUESTS;

type WithRole = { role?: unknown };

export const isCanonicalReference = (image: WithRole) => CANONICAL_REFERENCE_IMAGE_ROLES.includes(roleOf(image));
export const isProviderInput = (image: WithRole) => PROVIDER_INPUT_IMAGE_ROLES.includes(roleOf(image));

/** Throws an error if the request contains too many images of any kind. */
export function assertReferenceLimits(
  feature: ImageEditFeature,
  images: readonly WithRole[],
  img2imgEdit: LooseRecord | null,
): void {
  if (feature === 'textToImage') {
    // An image without a role counts too, because roleOf turns it into 'reference'. Two references
    // plus one material-mask make 3, which is over the limit of 2.
    const count = images.filter(isProviderInput).length;
    assertAtMost(MAX_TEXT_TO_IMAGE_REFERENCE_IMAGES, count, PRODUCTS.imgCreate, 'reference images');
  }
  if (feature !== 'imgEdit') return;
  // Compares the role as given, without the default from roleOf, so an image that has no role is
  // missing from these counts and shows up in the total of canonical references instead.
  const countOf = (role: string) => images.filter((image) => textOf(image.role) === role).length;
  const label = PRODUCTS.imgEdit;
  assertAtMost(IMG_EDIT_MAX_REFERENCE_IMAGES, countOf('global-reference'), label, 'global reference images');
  assertAtMost(IMG_EDIT_MAX_EDIT_REQUESTS, countOf('request-reference'), label, 'area reference images');
  const references = images.filter(isCanonicalReference).length;
  assertAtMost(IMG_EDIT_MAX_TOTAL_REFERENCE_IMAGES, references, label, 'reference images');
  const requests = listOf(img2imgEdit?.editRequests).length;
  assertAtMost(IMG_EDIT_MAX_EDIT_REQUESTS, requests, label, 'edit requests');
  assertAtMost(IMG_EDIT_MAX_EDIT_REQUESTS, countOf('manual-edit-mask'), label, 'manual edit masks');
}

/**
 * Several nouns share a code, so the message is what tells those limits apart. The keys also type
 * the `noun` parameter: a new noun needs a code here before it compiles.
 */
const TOO_MANY = {
  'reference images': 'too_many_reference_images',
  'global reference images': 'too_many_reference_images',
  'area reference images': 'too_many_reference_images',
  'edit requests': 'too_many_edit_requests',
  'manual edit masks': 'too_many_manual_edit_masks',
} as const;

function assertAtMost(max: number, count: number, label: string, noun: keyof typeof TOO_MANY): void {
  // Reaching the limit is allowed: with a max of 2, a count of 2 passes and 3 throws.
  if (count <= max) return;
  throw codedError(TOO_MANY[noun], { message: `${label} accepts at most ${max} ${noun}.`, details: { max, count } });
}

function roleOf({ role }: WithRole): string {
  // An unknown role that is not empty stays as it is, so it matches neither list and is not
  // counted.
  return textOf(role) || 'reference';
}
