/** Validates the slug of a published tour and creates its public addresses. */
import { codedError } from '../../errors/codedError.ts';
import { textOrNumber } from '../../records/texts.ts';

export type SlugFailure =
  | 'slug_required'
  | 'slug_lowercase_required'
  | 'slug_reserved'
  | 'slug_too_short'
  | 'slug_too_long'
  | 'slug_invalid_characters'
  | 'slug_invalid_hyphen_position'
  | 'slug_consecutive_hyphen';

export type SlugCheck = { ok: true; slug: string; code: null } | { ok: false; slug: string; code: SlugFailure };

/** Depends on the deployment and must be the same on the server. */
export const VR_PUBLISH_PUBLIC_ORIGIN = 'https://vr.tarvexbrd.example';
export const VR_PUBLISH_SLUG_MIN_LENGTH = 3;
export const VR_PUBLISH_SLUG_MAX_LENGTH = 40;

export const RESERVED_SLUGS: readonly string[] = Object.freeze([
  'www',
  'api',
  'admin',
  'vr',
  'tarvexbrd',
  'app',
  'static',
  'assets',
  'help',
  'docs',
  'blog',
  'report',
  'mail',
  'dev',
  'test',
]);

const VR_PUBLISH_SLUG_PATTERN = /^[a-z0-9](?:[a-z0-9-]{1,38}[a-z0-9])$/;

/** The first matching code is returned. */
const FAILURES: readonly (readonly [SlugFailure, (slug: string) => boolean])[] = [
  ['slug_required', (slug) => slug === ''],
  ['slug_lowercase_required', (slug) => slug !== slug.toLowerCase()],
  ['slug_reserved', (slug) => RESERVED_SLUGS.includes(slug)],
  ['slug_too_short', (slug) => slug.length < VR_PUBLISH_SLUG_MIN_LENGTH],
  ['slug_too_long', (slug) => slug.length > VR_PUBLISH_SLUG_MAX_LENGTH],
  ['slug_invalid_characters', (slug) => /[^a-z0-9-]/.test(slug)],
  ['slug_invalid_hyphen_position', (slug) => !VR_PUBLISH_SLUG_PATTERN.test(slug)],
  ['slug_consecutive_hyphen', (slug) => slug.includes('--')],
];

/** Converts a title or typed text to the format of a slug. The result may still be too short, too long or reserved. */
export function normalizeSlug(value: unknown): string {
  return textOrNumber(value)
    .trim()
    .toLowerCase()
    .replace(/[\s_]+/g, '-')
    .replace(/[^a-z0-9-]+/g, '')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
}

export function validateSlug(value: unknown): SlugCheck {
  const slug = textOrNumber(value).trim();
  const [code] = FAILURES.find(([, fails]) => fails(slug)) ?? [];
  return code ? { ok: false, slug, code } : { ok: true, slug, code: null };
}

export function assertValidSlug(value: unknown): string {
  const { slug, code } = validateSlug(value);
  if (code) throw codedError(code);
  return slug;
}

export function buildPublishUrl(slug: unknown, origin = VR_PUBLISH_PUBLIC_ORIGIN): string {
  return `${origin}/${assertValidSlug(slug)}/`;
}

export function buildReportUrl(slug: unknown, origin = VR_PUBLISH_PUBLIC_ORIGIN): string {
  return `${origin}/report/${assertValidSlug(slug)}`;
}
