/** The public gallery: users publish finished generations, see those of others and like them. */
import { z } from 'zod';
import {
  GALLERY_AUTHOR_DISPLAYS,
  GALLERY_CATEGORIES,
  GALLERY_PAGE_LIMIT_DEFAULT,
  GALLERY_PAGE_LIMIT_MAX,
} from '../../../src/shared/gallery/gallery.ts';
import { galleryDescription, galleryTitle } from '../../../src/shared/gallery/galleryTexts.ts';
import type { Cloud, CloudUser, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { type Candidate, readCandidate } from './candidates.ts';
import { answerPicture, answerPublicPicture, keyOf } from './pictures.ts';
import { findSubmissions, ownerView, publicView, type SubmissionRow } from './submissions.ts';

const CONTRACT = { contractVersion: 1 };

/**
 * Unknown fields are refused, and so is a request without consent or with another version of the
 * consent text.
 */
const submitBody = z.strictObject({
  idempotencyKey: z.uuid(),
  historyId: z.string().max(128),
  expectedSnapshotHash: z.string(),
  title: galleryTitle.nullable(),
  description: galleryDescription.nullable(),
  authorDisplay: z.enum(GALLERY_AUTHOR_DISPLAYS),
  showEngineSize: z.boolean(),
  consentAccepted: z.literal(true),
  consentVersion: z.literal('gallery-v2'),
});
const withdrawBody = z.strictObject({ operationId: z.uuid(), expectedVersion: z.int().min(1) });
const likeBody = z.strictObject({ liked: z.boolean() });
const role = z.enum(['source', 'result']);
const category = z.enum(GALLERY_CATEGORIES).nullable();

export const family: RouteFamily = {
  name: 'gallery',
  routes: {
    'GET /api/gallery/availability': () => ({
      body: { ...CONTRACT, canSubmit: true, canManageOwn: true, publicReadEnabled: true },
    }),

    // Answers with the latest submission of the entry, whatever its status, even if the entry
    // can't be published. Clients can thus show the state of a submission next to the reason for a
    // refusal.
    async 'GET /api/gallery/history/:historyId'({ user, params }, cloud) {
      const historyId = params.historyId ?? '';
      const [submission] = await findSubmissions(
        cloud,
        user.id,
        'submission.user_id = $1 and history_id = $2 order by created_at desc limit 1',
        [historyId],
      );
      const found = await readCandidate(cloud, user, historyId);
      const answer = {
        ...CONTRACT,
        authorPreview: { nickname: await nicknameOf(cloud, user) },
        submission: submission ? ownerView(submission) : null,
      };
      if (typeof found === 'string') return { body: { ...answer, eligible: false, reason: found } };
      // Takes the object keys and the tool name out of the answer. The client learns only whether
      // a source exists, and gets links instead of keys.
      const { hash, source, result: _result, toolName: _name, ...shown } = found;
      // The link carries the hash, so if the entry changes after the offer, the preview answers
      // 409 instead of showing a different picture.
      const preview = (part: string) =>
        `/api/gallery/history/${historyId}/preview/${part}?expectedSnapshotHash=${hash}`;
      const pictures = { source: source ? preview('source') : null, result: preview('result') };
      const facts = { ...shown, hasSource: source !== null, expectedSnapshotHash: hash, preview: pictures };
      return { body: { ...answer, eligible: true, reason: null, ...facts } };
    },

    async 'GET /api/gallery/history/:historyId/preview/:role'({ user, params, query }, cloud) {
      const found = await readCandidate(cloud, user, params.historyId ?? '');
      // A candidate without a source has null here, which leads to the same 404 as an entry that
      // can't be published.
      const key = typeof found === 'string' ? null : found[requireBody(role, params.role)];
      if (typeof found === 'string' || !key) throw new Refusal(404, 'gallery_media_not_found');
      if (found.hash !== query.get('expectedSnapshotHash')) throw new Refusal(409, 'gallery_snapshot_changed');
      return answerPicture(cloud, key);
    },

    // Looks for the idempotency key before checking the entry. After a successful submission the
    // entry has an active one, so a repeated request would otherwise be refused instead of getting
    // its first answer again.
    async 'POST /api/gallery/submissions'({ user, body }, cloud) {
      const request = requireBody(submitBody, body, 'gallery_request_invalid');
      const bySameKey = () =>
        findSubmissions(cloud, user.id, 'submission.user_id = $1 and idempotency_key = $2', [request.idempotencyKey]);
      const [known] = await bySameKey();
      if (known) return { body: { submission: ownerView(known), replayed: true } };
      const found = await readCandidate(cloud, user, request.historyId);
      if (typeof found === 'string') {
        // Whatever the reason for the refusal, an active submission of this entry is added to the
        // details, so that the client can lead the user to it.
        const [existing] = await findSubmissions(
          cloud,
          user.id,
          `submission.user_id = $1 and history_id = $2 and status in ('pending', 'approved')`,
          [request.historyId],
        );
        throw new Refusal(409, found, existing && { details: { existingSubmission: stateOf(existing) } });
      }
      if (found.hash !== request.expectedSnapshotHash) throw new Refusal(409, 'gallery_snapshot_changed');
      await insertSubmission(cloud, user, request, found);
      // The insert skips conflicting rows silently, so only reading by key shows whether it
      // worked. No row means that another one got in the way, for example from a simultaneous
      // request with a different key.
      const [made] = await bySameKey();
      if (!made) throw new Refusal(409, 'gallery_active_submission_exists');
      return { body: { submission: ownerView(made), replayed: false } };
    },

    // The operation id makes a withdrawal repeatable, and the expected version keeps it from
    // acting on a state that the owner hasn't seen.
    async 'POST /api/gallery/submissions/:id/withdraw'({ user, params, body }, cloud) {
      const { operationId, expectedVersion } = requireBody(withdrawBody, body, 'gallery_request_invalid');
      const own = async () => {
        const [row] = await findSubmissions(cloud, user.id, 'submission.user_id = $1 and submission.id::text = $2', [
          params.id,
        ]);
        if (!row) throw new Refusal(404, 'gallery_submission_not_found');
        return row;
      };
      const row = await own();
      if (row.ended_by_operation === operationId) return { body: { submission: ownerView(row), replayed: true } };
      // The version is compared within the update, so of two simultaneous withdrawals only one can
      // change the row. An approved submission becomes `unpublished`, a pending one `withdrawn`.
      const changed = await cloud.database.sql(
        `update api.gallery_submissions set status = case status when 'approved' then 'unpublished' else 'withdrawn' end,
             version = version + 1, ended_by = 'owner', ended_by_operation = $3, ended_at = $4
           where id = $1 and version = $2 and status in ('pending', 'approved') returning 1`,
        [row.id, expectedVersion, operationId, new Date(cloud.now())],
      );
      // Reads the row again for both outcomes: the answer needs the new status and version, and a
      // conflict reports the current ones. If the client expects version 1 but approval has made
      // it 2, the details contain 2.
      const now = await own();
      if (changed.length === 0)
        throw new Refusal(409, 'gallery_version_conflict', { details: { current: stateOf(now) } });
      return { body: { submission: ownerView(now), replayed: false } };
    },

    async 'GET /api/gallery/submissions/mine'({ user, query }, cloud) {
      const page = await readPage(cloud, user, query, 'created_at', 'submission.user_id = $1', []);
      return { body: { items: page.rows.map(ownerView), nextCursor: page.nextCursor } };
    },

    // Owners get the full copy in any status, including pending and withdrawn. The public route
    // below serves approved items in reduced sizes.
    async 'GET /api/gallery/submissions/:id/media/:role'({ user, params }, cloud) {
      const [row] = await findSubmissions(cloud, user.id, 'submission.user_id = $1 and submission.id::text = $2', [
        params.id,
      ]);
      if (!row) throw new Refusal(404, 'gallery_media_not_found');
      return answerPicture(cloud, keyOf(row.id, requireBody(role, params.role)));
    },

    async 'GET /api/gallery/items'({ user, query }, cloud) {
      // A missing or empty parameter becomes null, which the condition below treats as all
      // categories.
      const wanted = requireBody(category, query.get('category') || null, 'gallery_request_invalid');
      // Numbering starts at `$2` because `findSubmissions` puts the viewer first. The parentheses
      // are needed because `readPage` appends more conditions with `and`.
      const condition = `status = 'approved' and ($2::text is null or category = $2)`;
      const page = await readPage(cloud, user, query, 'approved_at', condition, [wanted]);
      return { body: { items: page.rows.map(publicView), nextCursor: page.nextCursor } };
    },

    'GET /api/gallery/items/:id': async ({ user, params }, cloud) => ({
      body: { item: publicView(await requireItem(cloud, user, params.id)) },
    }),

    async 'POST /api/gallery/items/:id/like'({ user, params, body }, cloud) {
      const { liked } = requireBody(likeBody, body, 'gallery_request_invalid');
      const { id } = await requireItem(cloud, user, params.id);
      // Both statements can be repeated without effect, so the client sends the wanted state
      // rather than a toggle.
      await cloud.database.sql(
        liked
          ? 'insert into api.gallery_likes (submission_id, user_id) values ($1, $2) on conflict do nothing'
          : 'delete from api.gallery_likes where submission_id = $1 and user_id = $2',
        [id, user.id],
      );
      // The count comes from a new read, so it includes likes that others gave in the meantime.
      const item = publicView(await requireItem(cloud, user, id));
      return { body: { likeCount: item.likeCount, likedByMe: item.likedByMe } };
    },

    async 'GET /api/gallery/items/:id/media/:role'({ user, params, query }, cloud) {
      // This check comes before any picture is read, so reduced versions that are already stored
      // also stop being served once an item is no longer approved.
      const { id } = await requireItem(cloud, user, params.id);
      return answerPublicPicture(cloud, id, requireBody(role, params.role), query.get('size') ?? '');
    },
  },
};

/**
 * Copies the pictures under the new id before it inserts the row, so that no reader finds a
 * submission whose pictures are still to come. The author's name is stored as it is now, and later
 * changes of the profile don't affect it.
 */
async function insertSubmission(cloud: Cloud, user: CloudUser, request: z.infer<typeof submitBody>, found: Candidate) {
  const authorName = request.authorDisplay === 'nickname' ? await nicknameOf(cloud, user) : null;
  const id = crypto.randomUUID();
  const { assets } = cloud.buckets;
  await cloud.objects.copy(assets, found.result, keyOf(id, 'result'));
  if (found.source) await cloud.objects.copy(assets, found.source, keyOf(id, 'source'));
  // The three lists supply 6 + 6 + 5 = 17 values and must stay in the order of the columns. A
  // conflict inserts nothing, which the caller notices when it reads the row back.
  await cloud.database.sql(
    `insert into api.gallery_submissions (id, user_id, idempotency_key, history_id, title, description, author_display,
         author_name, show_engine_size, category, tool_key, tool_name, has_source, engine_label, size_label,
         public_options, created_at)
       values ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12, $13, $14, $15, $16, $17) on conflict do nothing`,
    [
      ...[id, user.id, request.idempotencyKey, request.historyId, request.title, request.description],
      ...[request.authorDisplay, authorName, request.showEngineSize, found.category, found.toolKey, found.toolName],
      ...[found.source !== null, found.engineLabel, found.sizeLabel, found.publicOptions, new Date(cloud.now())],
    ],
  );
}

async function nicknameOf(cloud: Cloud, user: CloudUser): Promise<string | null> {
  const [profile] = await cloud.database.sql<{ display_name: string | null }>(
    'select display_name from public.profiles where id = $1',
    [user.id],
  );
  // New profiles contain the email address as their name. Don't publish the part after the "@".
  const name = profile?.display_name
    ?.split('@')[0]
    ?.replace(/[\p{Cc}\p{Zl}\p{Zp}]/gu, ' ')
    .trim();
  return name ? [...name].slice(0, 80).join('') : null;
}

/**
 * Comparing the id as text lets a malformed id end in a 404 rather than a failed conversion to a
 * UUID.
 */
async function requireItem(cloud: Cloud, user: CloudUser, id = ''): Promise<SubmissionRow> {
  const [row] = await findSubmissions(cloud, user.id, `submission.id::text = $2 and status = 'approved'`, [id]);
  if (!row) throw new Refusal(404, 'gallery_item_not_found');
  return row;
}

function stateOf({ id, status, version }: SubmissionRow) {
  return { id, status, version };
}

/**
 * Returns the newest entries first. The cursor is the last row of the previous page, so that no entry is repeated or
 * skipped.
 */
async function readPage(
  cloud: Cloud,
  user: CloudUser,
  query: URLSearchParams,
  time: 'created_at' | 'approved_at',
  condition: string,
  values: readonly unknown[],
) {
  // The limit becomes part of the SQL text below, so it must be a whole number within the range.
  // An empty parameter counts as 0 and is refused.
  const limit = Number(query.get('limit') ?? GALLERY_PAGE_LIMIT_DEFAULT);
  if (!Number.isInteger(limit) || limit < 1 || limit > GALLERY_PAGE_LIMIT_MAX)
    throw new Refusal(400, 'gallery_request_invalid');
  // A decoded cursor is an ISO time, a space and an id. Without a cursor the time is empty, which
  // becomes null and selects the first page.
  const [seenAt, seenId] = Buffer.from(query.get('cursor') ?? '', 'base64url')
    .toString()
    .split(' ');
  if (seenAt && (Number.isNaN(Date.parse(seenAt)) || !seenId)) throw new Refusal(400, 'gallery_request_invalid');
  // The viewer is `$1` and the caller's values follow. With one value, the cursor uses `$3` and
  // `$4`; with none, `$2` and `$3`.
  const next = values.length + 2;
  // Time and id are compared as a pair, in the same order as they are sorted, so rows with equal
  // times continue by id. One row more than the limit is fetched to learn whether another page
  // follows.
  const rows = await findSubmissions(
    cloud,
    user.id,
    `${condition} and ($${next}::timestamptz is null or (${time}, submission.id::text) < ($${next}, $${next + 1}))
       order by ${time} desc, submission.id::text desc limit ${limit + 1}`,
    [...values, seenAt ? new Date(seenAt) : null, seenId ?? null],
  );
  const shown = rows.slice(0, limit);
  const last = rows.length > limit ? shown.at(-1) : undefined;
  // ISO text keeps milliseconds. That is exact enough because both time columns are written from
  // `Date` values.
  const cursor = last && `${last[time]?.toISOString()} ${last.id}`;
  return { rows: shown, nextCursor: cursor ? Buffer.from(cursor).toString('base64url') : null };
}
