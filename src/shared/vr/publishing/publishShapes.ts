/** Schemas that the program and the publishing server share. */
import { z } from 'zod';
import { wholeNumber } from '../../records/shapes.ts';
import { organizationId } from '../../teams/teamValues.ts';

export const VIEWER_VERSION_COUNT = 16;
export const SUPPORTED_VIEWER_VERSIONS: readonly string[] = Object.freeze(
  Array.from({ length: VIEWER_VERSION_COUNT }, (_, index) => `vr-viewer-v${index + 1}`),
);
export const CONFIG_PATH = 'config.json';
export const CONFIG_MIME = 'application/json; charset=utf-8';

export const publishProjectId = z.string().regex(/^vr_project_[A-Za-z0-9_-]{1,109}$/);
export const publishMonths = wholeNumber(1, 120);
/** 3 to 40 characters, as used in the addresses of pages. */
export const pageSlug = z.string().regex(/^(?!.*--)[a-z0-9][a-z0-9-]{1,38}[a-z0-9]$/);
/** The incremental protocol also accepts slugs with one or two characters. */
export const incrementalSlug = z.string().regex(/^(?!.*--)[a-z0-9](?:[a-z0-9-]{0,38}[a-z0-9])?$/);
export const viewerVersion = z.enum(SUPPORTED_VIEWER_VERSIONS);

/** The team project that was published. */
export const vrTeamSource = z.strictObject({
  organizationId,
  projectId: publishProjectId,
  revision: wholeNumber(0, 2_147_483_646),
});
export type VrTeamSource = Readonly<z.output<typeof vrTeamSource>>;
