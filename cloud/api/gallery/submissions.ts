/** Reads the rows of published generations and converts them for their owner and for the public. */
import type {
  GalleryAuthorDisplay,
  GalleryOwnerSubmission,
  GalleryPublicItem,
  GalleryStatus,
} from '../../../src/shared/gallery/gallery.ts';
import type { Cloud } from '../../contract.ts';

/**
 * Fields are named like the columns because the query selects them all. `likes` and `liked` are
 * computed for each read, and `liked` depends on who is asking.
 */
export interface SubmissionRow {
  id: string;
  user_id: string;
  history_id: string;
  status: GalleryStatus;
  version: number;
  title: string | null;
  description: string | null;
  author_display: GalleryAuthorDisplay;
  author_name: string | null;
  show_engine_size: boolean;
  category: string;
  tool_key: string | null;
  tool_name: string;
  has_source: boolean;
  engine_label: string | null;
  size_label: string | null;
  public_options: Record<string, string> | null;
  rejection: GalleryOwnerSubmission['rejection'];
  ended_by: 'owner' | 'admin' | null;
  ended_by_operation: string | null;
  created_at: Date;
  approved_at: Date | null;
  ended_at: Date | null;
  likes: number;
  liked: boolean;
}

/** The local cloud has no reviewers, so pictures are approved automatically after this time. */
const REVIEW_SECONDS = 20;

/** `$1` is the user who views the gallery. */
const SELECT = `select submission.*,
    (select count(*)::int from api.gallery_likes where submission_id = submission.id) as likes,
    exists (select from api.gallery_likes as mine where submission_id = submission.id and mine.user_id = $1) as liked
  from api.gallery_submissions as submission`;

/**
 * Approves everything that is due, for all users, before it reads. Every read of submissions goes
 * through here, so no timer is needed, but even a read can raise a version. The condition becomes
 * part of the SQL, so it must be fixed text, with outside values passed as parameters from `$2`
 * on.
 */
export async function findSubmissions(
  cloud: Cloud,
  userId: string,
  condition: string,
  values: readonly unknown[],
): Promise<SubmissionRow[]> {
  const seconds = Number(cloud.settings.TARVEXBRD_GALLERY_REVIEW_SECONDS ?? REVIEW_SECONDS);
  const now = cloud.now();
  // `approved_at` is the time of this call, not the moment when the review time ran out. With 20
  // seconds, a row created at 12:00:00 and first read at 12:05:00 is approved at 12:05:00.
  await cloud.database.sql(
    `update api.gallery_submissions set status = 'approved', version = version + 1, approved_at = $1
       where status = 'pending' and created_at <= $2`,
    [new Date(now), new Date(now - seconds * 1000)],
  );
  return cloud.database.sql<SubmissionRow>(`${SELECT} where ${condition}`, [userId, ...values]);
}

/**
 * Owners see the engine and size labels even if they chose to hide them from others, along with
 * the setting itself. The links lead to the owner's route, which works in every status.
 */
export function ownerView(row: SubmissionRow): GalleryOwnerSubmission {
  const media = (role: string) => `/api/gallery/submissions/${row.id}/media/${role}`;
  return {
    id: row.id,
    historyId: row.history_id,
    status: row.status,
    version: row.version,
    title: row.title,
    category: row.category,
    toolKey: row.tool_key,
    hasSource: row.has_source,
    authorDisplay: row.author_display,
    authorName: row.author_name,
    showEngineSize: row.show_engine_size,
    engineLabel: row.engine_label,
    sizeLabel: row.size_label,
    description: row.description,
    publicOptions: row.public_options,
    likeCount: row.likes,
    rejection: row.rejection,
    endedBy: row.ended_by,
    createdAt: row.created_at.toISOString(),
    approvedAt: row.approved_at?.toISOString() ?? null,
    endedAt: row.ended_at?.toISOString() ?? null,
    media: { source: row.has_source ? media('source') : null, result: media('result') },
  };
}

/**
 * Leaves out what concerns only the owner, such as the history id, the version and the rejection.
 * The labels of engine and size become null unless the owner agreed to show them. The links name a
 * size, so they lead to reduced pictures.
 */
export function publicView(row: SubmissionRow): GalleryPublicItem {
  const media = (role: string, size: string) => `/api/gallery/items/${row.id}/media/${role}?size=${size}`;
  return {
    id: row.id,
    category: row.category,
    toolKey: row.tool_key,
    toolName: row.tool_name,
    title: row.title,
    author: { display: row.author_display, name: row.author_name },
    hasSource: row.has_source,
    engineLabel: row.show_engine_size ? row.engine_label : null,
    sizeLabel: row.show_engine_size ? row.size_label : null,
    description: row.description,
    publicOptions: row.public_options,
    likeCount: row.likes,
    likedByMe: row.liked,
    approvedAt: row.approved_at?.toISOString() ?? null,
    media: {
      thumb: media('result', 'thumb'),
      source: row.has_source ? media('source', 'view') : null,
      result: media('result', 'view'),
    },
  };
}
