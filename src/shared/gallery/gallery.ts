/** The data of the public gallery, where users publish their AI results. */

export const GALLERY_TITLE_MAX_CODE_POINTS = 30;
export const GALLERY_DESCRIPTION_MAX_CODE_POINTS = 300;
export const GALLERY_PAGE_LIMIT_DEFAULT = 30;
export const GALLERY_PAGE_LIMIT_MAX = 50;

/** "pending" waits for review. "withdrawn" and "unpublished" submissions are no longer visible. */
export const GALLERY_STATUSES = ['pending', 'approved', 'rejected', 'withdrawn', 'unpublished'] as const;
export const GALLERY_ACTIVE_STATUSES = ['pending', 'approved'] as const;
export const GALLERY_AUTHOR_DISPLAYS = ['nickname', 'anonymous'] as const;
export const GALLERY_END_ACTORS = ['owner', 'admin'] as const;
export const GALLERY_REJECTION_CODES = ['source_privacy', 'copyright', 'quality', 'other'] as const;
export const GALLERY_MEDIA_MIME_TYPES = ['image/jpeg', 'image/png', 'image/webp'] as const;

/** One category for each product that creates images. */
export const GALLERY_CATEGORIES = [
  'interior_arch_edit',
  'adjust',
  'focus_extend',
  'img_edit',
  'interior_arch_generate',
  'interior_arch_preset',
  'select_change',
  'img_create',
] as const;

/** The reasons why a history entry can't be published. */
export const GALLERY_INELIGIBLE_REASONS = [
  'gallery_disabled',
  'gallery_history_not_found',
  'gallery_personal_only',
  'gallery_feature_not_supported',
  'gallery_not_completed',
  'gallery_completion_unverified',
  'gallery_source_missing',
  'gallery_asset_unavailable',
  'gallery_active_submission_exists',
  'gallery_daily_limit',
  'account_deletion_in_progress',
] as const;

export const GALLERY_PUBLIC_OPTION_KEYS = [
  'spaceType',
  'stylePresetId',
  'lightingPreset',
  'aspectPresetId',
  'dimensionPresetId',
  'styleCategory',
] as const;

export type GalleryStatus = (typeof GALLERY_STATUSES)[number];
export type GalleryAuthorDisplay = (typeof GALLERY_AUTHOR_DISPLAYS)[number];
export type GalleryCategory = (typeof GALLERY_CATEGORIES)[number];
export type GalleryMediaType = (typeof GALLERY_MEDIA_MIME_TYPES)[number];
export type GalleryPublicOptions = Partial<Record<(typeof GALLERY_PUBLIC_OPTION_KEYS)[number], string>>;

export interface GalleryAvailability {
  contractVersion: 1;
  canSubmit: boolean;
  canManageOwn: boolean;
  publicReadEnabled: boolean;
}

/** Paths that can be loaded through "gallery:media". */
export interface GalleryMediaPair {
  source: string | null;
  result: string | null;
}

export interface GalleryOwnerSubmission {
  id: string;
  historyId: string;
  status: GalleryStatus;
  /** Must be sent when the submission is withdrawn. */
  version: number;
  title: string | null;
  category: string | null;
  toolKey: string | null;
  /** Whether the source image is published together with the result. */
  hasSource: boolean;
  authorDisplay: GalleryAuthorDisplay | null;
  authorName: string | null;
  showEngineSize: boolean;
  engineLabel: string | null;
  sizeLabel: string | null;
  description: string | null;
  publicOptions: GalleryPublicOptions | null;
  likeCount: number;
  /** Only set for rejected submissions. */
  rejection: { code: (typeof GALLERY_REJECTION_CODES)[number]; text: string | null } | null;
  endedBy: (typeof GALLERY_END_ACTORS)[number] | null;
  createdAt: string | null;
  approvedAt: string | null;
  endedAt: string | null;
  media: GalleryMediaPair | null;
}

export interface GalleryEligibility {
  contractVersion: 1;
  eligible: boolean;
  reason: (typeof GALLERY_INELIGIBLE_REASONS)[number] | null;
  category: string | null;
  toolKey: string | null;
  hasSource: boolean | null;
  authorPreview: { nickname: string | null };
  engineLabel: string | null;
  sizeLabel: string | null;
  publicOptions: GalleryPublicOptions | null;
  /** Must be sent with the submission, so that exactly the previewed version is published. */
  expectedSnapshotHash: string | null;
  preview: GalleryMediaPair | null;
  submission: GalleryOwnerSubmission | null;
}

export interface GalleryPublicItem {
  id: string;
  category: string | null;
  toolKey: string | null;
  toolName: string;
  title: string | null;
  author: { display: GalleryAuthorDisplay; name: string | null };
  hasSource: boolean;
  engineLabel: string | null;
  sizeLabel: string | null;
  description: string | null;
  publicOptions: GalleryPublicOptions | null;
  likeCount: number;
  likedByMe: boolean;
  approvedAt: string | null;
  media: { thumb: string; source: string | null; result: string };
}

export interface GallerySubmissionResult {
  submission: GalleryOwnerSubmission;
  /** True if the server had already processed the same request. */
  replayed: boolean;
}

export interface GalleryLikeState {
  likeCount: number;
  likedByMe: boolean;
}

export interface GalleryPage<Item> {
  items: Item[];
  nextCursor: string | null;
}
