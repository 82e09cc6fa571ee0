/** Published tours that will go offline in a few days. */

import type { VrPublishedPage } from '../../../shared/channels/vrBuilder.ts';
import type { TourId } from '../../../shared/ids.ts';
import { isActivePublishRow } from '../../../shared/vr/publishing/vrPublishLifecyclePolicy.ts';
import { invokeMain, isFlagOn } from '../../bridge/index.ts';
import { createTeamMembership } from '../../project/teams/teamMembership.ts';

export interface ExpiringPage {
  id: string;
  projectId: TourId;
  /** Set for pages of a team. */
  organizationId: string | undefined;
  title: string;
  expiresAt: string;
  daysLeft: number;
}

const DAY_MS = 24 * 60 * 60 * 1000;
const WARNING_DAYS = 7;

/** Sorted by expiry date. */
export function expiringPagesOf(pages: readonly VrPublishedPage[], now = Date.now()): ExpiringPage[] {
  return pages
    .filter((page) => isActivePublishRow(page, now))
    .map(({ id, projectId: tourId, organizationId, title, slug, expiresAt }) => {
      const daysLeft = Math.ceil((Date.parse(expiresAt) - now) / DAY_MS);
      return { id, projectId: tourId, organizationId, title: title || slug, expiresAt, daysLeft };
    })
    .filter(({ daysLeft }) => daysLeft <= WARNING_DAYS)
    .sort((one, other) => (one.expiresAt < other.expiresAt ? -1 : 1));
}

/** Returns the user's own pages and those of their teams. Rejects if none of them can be read. */
export async function readExpiringPages(): Promise<ExpiringPage[]> {
  if (!isFlagOn('VR_PUBLISH_V2_DESKTOP_ENABLED')) return [];
  const { read } = createTeamMembership({ onChanged: () => {} });
  // If the teams can't be read, the user's own pages are still listed.
  const organizations = await read().then(
    (membership) => membership.organizations,
    () => [],
  );
  const owners = [{}, ...organizations.map(({ organizationId }) => ({ organizationId }))];
  const answers = await Promise.all(owners.map((owner) => invokeMain('vr-builder:published-pages', owner)));
  // With an empty list instead, the warning would disappear when the connection is lost.
  if (answers.every((answer) => !answer.success)) throw new Error('The published pages could not be read.');
  return expiringPagesOf(answers.flatMap((answer) => (answer.success ? answer.pages : [])));
}
