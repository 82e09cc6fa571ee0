import type {
  GalleryAuthorDisplay,
  GalleryAvailability,
  GalleryCategory,
  GalleryEligibility,
  GalleryLikeState,
  GalleryMediaType,
  GalleryOwnerSubmission,
  GalleryPage,
  GalleryPublicItem,
  GalleryStatus,
  GallerySubmissionResult,
} from '../gallery/gallery.ts';
import type { Call } from './form.ts';

/** The submission as the server has it now, when that stood in the way. */
export interface GalleryConflict {
  id: string;
  status: GalleryStatus;
  version: number;
}

export interface GalleryRefusal {
  ok: false;
  code: string;
  /** Of the server's answer. */
  status: number | null;
  details: { existingSubmission: GalleryConflict } | { current: GalleryConflict } | null;
}

export type GalleryAnswer<Answer extends object> = ({ ok: true } & Answer) | GalleryRefusal;

export interface GallerySubmitRequest {
  /** The same for every attempt, so that one submission is made. */
  idempotencyKey: string;
  historyId: string;
  expectedSnapshotHash: string;
  title: string | null;
  description: string | null;
  authorDisplay: GalleryAuthorDisplay;
  showEngineSize: boolean;
  consentAccepted: boolean;
}

export interface GalleryWithdrawRequest {
  submissionId: string;
  operationId: string;
  expectedVersion: number;
}

export interface GalleryPageRequest {
  limit: number | null;
  cursor: string | null;
}

/** Requests carry exactly these keys, the account never among them. */
export interface GalleryCalls {
  'gallery:availability': Call<void, GalleryAnswer<{ availability: GalleryAvailability }>>;
  'gallery:history-status': Call<{ historyId: string }, GalleryAnswer<{ eligibility: GalleryEligibility }>>;
  'gallery:submit': Call<GallerySubmitRequest, GalleryAnswer<GallerySubmissionResult>>;
  'gallery:withdraw': Call<GalleryWithdrawRequest, GalleryAnswer<GallerySubmissionResult>>;
  'gallery:list-own': Call<GalleryPageRequest, GalleryAnswer<GalleryPage<GalleryOwnerSubmission>>>;
  /** Takes the paths that the other answers name. */
  'gallery:media': Call<{ path: string }, GalleryAnswer<{ contentType: GalleryMediaType; bytes: Uint8Array }>>;
  'gallery:public-list': Call<
    GalleryPageRequest & { category: GalleryCategory | null },
    GalleryAnswer<GalleryPage<GalleryPublicItem>>
  >;
  'gallery:public-detail': Call<{ id: string }, GalleryAnswer<{ item: GalleryPublicItem }>>;
  'gallery:like': Call<{ id: string; liked: boolean }, GalleryAnswer<{ like: GalleryLikeState }>>;
}
