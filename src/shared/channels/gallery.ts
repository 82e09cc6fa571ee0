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

/** The current state of the submission, if it prevented the change. */
export interface GalleryConflict {
  id: string;
  status: GalleryStatus;
  version: number;
}

export interface GalleryRefusal {
  ok: false;
  code: string;
  /** The HTTP status of the response. */
  status: number | null;
  details: { existingSubmission: GalleryConflict } | { current: GalleryConflict } | null;
}

export type GalleryAnswer<Answer extends object> = ({ ok: true } & Answer) | GalleryRefusal;

export interface GallerySubmitRequest {
  /** Use the same key for every attempt, so that only one submission is created. */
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

/** Requests must contain exactly these fields. The account is taken from the session. */
export interface GalleryCalls {
  'gallery:availability': Call<void, GalleryAnswer<{ availability: GalleryAvailability }>>;
  'gallery:history-status': Call<{ historyId: string }, GalleryAnswer<{ eligibility: GalleryEligibility }>>;
  'gallery:submit': Call<GallerySubmitRequest, GalleryAnswer<GallerySubmissionResult>>;
  'gallery:withdraw': Call<GalleryWithdrawRequest, GalleryAnswer<GallerySubmissionResult>>;
  'gallery:list-own': Call<GalleryPageRequest, GalleryAnswer<GalleryPage<GalleryOwnerSubmission>>>;
  /** Loads the paths that the other calls return. */
  'gallery:media': Call<{ path: string }, GalleryAnswer<{ contentType: GalleryMediaType; bytes: Uint8Array }>>;
  'gallery:public-list': Call<
    GalleryPageRequest & { category: GalleryCategory | null },
    GalleryAnswer<GalleryPage<GalleryPublicItem>>
  >;
  'gallery:public-detail': Call<{ id: string }, GalleryAnswer<{ item: GalleryPublicItem }>>;
  'gallery:like': Call<{ id: string; liked: boolean }, GalleryAnswer<{ like: GalleryLikeState }>>;
}
