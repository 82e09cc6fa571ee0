/** Routes for owners of published pages. */
import { z } from 'zod';
import { pageSlug } from '../../../src/shared/vr/publishing/publishShapes.ts';
import {
  buildPublishUrl,
  buildReportUrl,
  validateSlug,
} from '../../../src/shared/vr/publishing/vrPublishSlugPolicy.ts';
import type { Cloud, CloudUser, RouteHandler } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { ownerFields, ownerOf, projectField } from './owners.ts';
import { classify, findPage, type PageRow, statusOf } from './pages.ts';
import { openCode, readCurrentCode, sealCode } from './reportCodes.ts';

/**
 * The two totals are computed by the query and may arrive as strings, so `answerOf` turns them
 * into numbers.
 */
type ListedPage = PageRow & { visit_count: string | number; leads: string | number };

const onePage = { slug: pageSlug, ...ownerFields };
const slugBody = z.strictObject(onePage);
/**
 * Both selectors are optional. The slug wins if both are given, and without either no page matches
 * and the answer is null.
 */
const statusBody = z.strictObject({
  projectId: projectField.projectId.optional(),
  slug: pageSlug.optional(),
  ...ownerFields,
});
/**
 * The slug may be any text up to 200 characters, because a malformed one should be answered with a
 * reason by `validateSlug` and not refused as an invalid body.
 */
const checkBody = z.strictObject({ ...projectField, slug: z.string().max(200), ...ownerFields });
/**
 * Kept as a string, so leading zeros survive: "004217" is a valid code.
 */
const codeBody = z.strictObject({ ...onePage, password: z.string().regex(/^\d{6}$/) });
const visibilityBody = z.strictObject({ ...onePage, paused: z.boolean() });
const listQuery = z.strictObject({ ...ownerFields, publishId: z.uuid().optional() });

export const managementRoutes: Record<string, RouteHandler> = {
  /** Returns the newest page of a tour, or the page with the given slug. */
  async 'POST /api/vr/publish/status'({ user, body }, cloud) {
    const { organizationId, projectId, slug } = requireBody(statusBody, body, 'vr_publish_payload_invalid');
    const pages = await listPages(cloud, user, organizationId);
    // The list is sorted from newest to oldest, so the first match for a project is its latest
    // page.
    const page = pages.find((page) => (slug ? page.slug === slug : page.project_id === projectId));
    return { body: { success: true, publish: page ? answerOf(cloud, page) : null } };
  },

  async 'GET /api/vr/publish/list'({ user, query }, cloud) {
    const selection = requireBody(listQuery, Object.fromEntries(query), 'vr_publish_payload_invalid');
    const pages = await listPages(cloud, user, selection.organizationId);
    const items = pages.filter(({ id }) => !selection.publishId || id === selection.publishId);
    return {
      body: { success: true, publicOrigin: cloud.pagesAddress, items: items.map((page) => answerOf(cloud, page)) },
    };
  },

  /** Returns whether a tour can be published under a slug. Doesn't reveal who owns a taken slug. */
  async 'POST /api/vr/publish/slug'({ user, body }, cloud) {
    const { organizationId, projectId, ...rest } = requireBody(checkBody, body, 'vr_publish_payload_invalid');
    const { slug, code: failure } = validateSlug(rest.slug);
    const owner = await ownerOf(cloud.database, user, organizationId);
    // A slug that failed validation is not looked up. `classify` then gets null, and its result is
    // overridden by the failure below.
    const page = failure ? null : await findPage(cloud.database, slug);
    const { mode, code } = classify(page, owner, projectId, cloud.now());
    // The failure of the slug itself comes first. `available` and `mode` both follow from this
    // value, so a slug with a problem never has a mode.
    const problem = failure ?? code;
    return { body: { success: true, slug, available: !problem, mode: problem ? null : mode, code: problem } };
  },

  async 'POST /api/vr/publish/report/password'({ user, body }, cloud) {
    const { password, ...request } = requireBody(codeBody, body, 'vr_publish_payload_invalid');
    const page = await requirePage(cloud, user, request);
    // The code is sealed together with the page id, and `openCode` needs the same id to open it. A
    // new code also resets the list of readers to the user who set it, since earlier readers saw
    // the previous code.
    await cloud.database.sql(
      'update api.vr_publications set report_code = $2, report_code_readers = array[$3::uuid] where id = $1',
      [page.id, sealCode(cloud, page.id, password), user.id],
    );
    return { body: { success: true, slug: page.slug, reportEnabled: true } };
  },

  async 'POST /api/vr/publish/report/access-code/reveal'({ user, body }, cloud) {
    const page = await requirePage(cloud, user, requireBody(slugBody, body, 'vr_publish_payload_invalid'));
    const code = await readCurrentCode(cloud, page.id);
    if (!code) throw new Refusal(404, 'vr_report_password_required');
    // Removing before appending keeps each reader in the list once, with the latest at the end: a,
    // b, c becomes b, c, a after a reads again. The reader is saved before the code is returned,
    // so a failed update reveals nothing.
    await cloud.database.sql(
      `update api.vr_publications set report_code_readers = array_append(array_remove(report_code_readers, $2::uuid), $2::uuid)
       where id = $1`,
      [page.id, user.id],
    );
    return { body: { accessCode: openCode(cloud, page.id, code) } };
  },

  async 'POST /api/vr/publish/report/disable'({ user, body }, cloud) {
    const page = await requirePage(cloud, user, requireBody(slugBody, body, 'vr_publish_payload_invalid'));
    // A null code is what `answerOf` reports as a disabled report.
    await update(cloud, page, 'report_code', null);
    return { body: { success: true, slug: page.slug, reportEnabled: false } };
  },

  async 'POST /api/vr/publish/visibility'({ user, body }, cloud) {
    const { paused, ...request } = requireBody(visibilityBody, body, 'vr_publish_payload_invalid');
    const page = await requirePage(cloud, user, request);
    await update(cloud, page, 'paused', paused);
    return { body: { success: true, slug: page.slug, paused } };
  },
};

async function listPages(cloud: Cloud, user: CloudUser, organization?: string | null): Promise<ListedPage[]> {
  const { organizationId, userId } = await ownerOf(cloud.database, user, organization);
  // `visits` is a JSON object of counts: values 2 and 3 give 5, and an empty object gives 0
  // through `coalesce`. The owner is compared with `is not distinct from` because either column
  // can be null, and `=` would never match a null. The id settles the order of pages published at
  // the same time.
  return cloud.database.sql<ListedPage>(
    `select p.*, (select coalesce(sum(value::int), 0) from jsonb_each_text(p.visits)) as visit_count,
         (select count(*) from api.vr_page_leads where publication_id = p.id) as leads
       from api.vr_publications p
       where organization_id is not distinct from $1 and user_id is not distinct from $2
       order by published_at desc, id`,
    [organizationId, userId],
  );
}

/**
 * Each route that changes a page or reveals its code gets the page here. Both owner columns must
 * match, so an organization's page isn't found without naming that organization. A page of someone
 * else gives the same 404 as a slug that doesn't exist.
 */
async function requirePage(
  cloud: Cloud,
  user: CloudUser,
  { slug, organizationId }: z.output<typeof slugBody>,
): Promise<PageRow> {
  const owner = await ownerOf(cloud.database, user, organizationId);
  const page = await findPage(cloud.database, slug);
  const isOwn = page?.organization_id === owner.organizationId && page.user_id === owner.userId;
  if (!page || !isOwn) throw new Refusal(404, 'vr_publish_not_found');
  return page;
}

async function update(cloud: Cloud, { id }: PageRow, column: 'paused' | 'report_code', value: unknown): Promise<void> {
  // A column name can't be a query parameter, so it goes into the text. The type allows two
  // literals only; never pass a name taken from a request.
  await cloud.database.sql(`update api.vr_publications set ${column} = $2 where id = $1`, [id, value]);
}

/**
 * `organizationId` is left out for pages without an organization, while `gcAt` is present as null
 * when unset. The answer tells only whether a report code exists; the sealed code stays here.
 */
function answerOf({ now, pagesAddress }: Cloud, page: ListedPage): object {
  const { id, slug, title, paused, organization_id: organizationId } = page;
  return {
    id,
    ...(organizationId && { organizationId }),
    projectId: page.project_id,
    slug,
    title,
    url: buildPublishUrl(slug, pagesAddress),
    reportUrl: buildReportUrl(slug, pagesAddress),
    status: statusOf(page, now()),
    publishedAt: page.published_at.toISOString(),
    expiresAt: page.expires_at.toISOString(),
    gcAt: page.gc_at?.toISOString() ?? null,
    paused,
    reportEnabled: page.report_code !== null,
    visits: Number(page.visit_count),
    leads: Number(page.leads),
  };
}
