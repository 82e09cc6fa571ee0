/**
 * The publishing functions for the builder's window. Every request is validated exactly and belongs to the account that
 * is signed in when it arrives. Errors are returned as known codes only.
 */

import { z } from 'zod';
import type { ChannelEvent } from '../../../../desktop/contract.ts';
import type {
  VrPublishCapability,
  VrPublishedPage,
  VrPublishProgress,
  VrPublishResult,
} from '../../../../shared/channels/vrBuilder.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { isUncertain } from '../../../../shared/errors/uncertainFailure.ts';
import type { TourId } from '../../../../shared/ids.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { finiteNumberOf, isRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { uuid } from '../../../../shared/records/shapes.ts';
import { organizationId } from '../../../../shared/teams/teamValues.ts';
import { pageSlug, publishMonths, publishProjectId } from '../../../../shared/vr/publishing/publishShapes.ts';
import { assertValidSlug } from '../../../../shared/vr/publishing/vrPublishSlugPolicy.ts';
import { sendEvent } from '../../../bridge/channels.ts';
import { rendererBridgeRoleFromUrl } from '../../../security/rendererBridgePolicy.ts';
import { type AccountScope, authSessionProvider as auth } from '../../../supabase/auth/authSessionProvider.ts';
import { isNetworkFailure } from '../../../utils/http.ts';
import { teamSources } from '../sources/vrSourceFamilies.ts';
import { publishUrlOf } from './publicOrigin.ts';
import { finishEach } from './publishFailures.ts';
import type { PublishSource, SyncPersonalSource, VrPublishInput } from './publishInput.ts';
import { createPublishScope } from './publishScope.ts';
import { createVrIncrementalPublishExecution } from './vrIncrementalPublishExecution.ts';
import { normalizeTeamSource } from './vrPublishTeamSource.ts';
import { createVrPublishV2Execution } from './vrPublishV2Execution.ts';
import { createVrPublishV2ServerClient } from './vrPublishV2ServerClient.ts';

/** The team that owns the pages, unless they belong to the user. `projectId` is the id on the server. */
export interface TeamReadContext {
  organizationId: string;
  projectId: TourId;
}

type Failure = { success: false; code: string };
type Answer<Payload extends object> = Promise<({ success: true } & Payload) | Failure>;

const STAGES: readonly VrPublishProgress['stage'][] = [
  'preparing',
  'uploading',
  'finalizing',
  'completed',
  'recovering',
];
const SAFE_CODE = /^(not_authenticated|vr_(publish|incremental|report)_[a-z0-9_]+)$/;
/** Codes of other services, with the code that the window has a text for. */
const WINDOW_CODES: ReadonlyMap<string, string> = new Map([
  ['vr_export_asset_missing', 'vr_publish_asset_missing'],
  ['vr_asset_not_found', 'vr_publish_asset_missing'],
  ['vr_project_not_found', 'vr_publish_tour_deleted'],
  ['vr_personal_source_not_found', 'vr_publish_tour_deleted'],
  ['vr_team_source_not_found', 'vr_publish_tour_deleted'],
  ['ENOSPC', 'vr_publish_disk_full'],
  ['vr_account_changed', 'vr_publish_account_changed'],
  ['auth_account_changed', 'vr_publish_account_changed'],
  ['auth_session_expired', 'not_authenticated'],
  ['auth_session_unavailable', 'vr_publish_server_unavailable'],
  ['paid_ai_server_timeout', 'vr_publish_server_unavailable'],
  ['vr_source_unreachable', 'vr_publish_server_unavailable'],
  ['account_write_lease_acquire_failed', 'vr_publish_server_unavailable'],
  ['account_write_lease_auth_unusable', 'vr_publish_server_unavailable'],
  ['account_write_lease_recovery_failed', 'vr_publish_server_unavailable'],
  ['account_write_lease_recovery_pending', 'vr_publish_server_unavailable'],
  ['account_write_lease_expired', 'vr_publish_operation_abandoned'],
]);
const REPORT_PASSWORD_MIN_LENGTH = 6;
const REPORT_PASSWORD_MAX_BYTES = 3072;

/** Pages can be managed for the user or for a team, whichever tour is open. */
const page = { slug: pageSlug, organizationId: organizationId.nullish() };
const inputs = {
  start: z.strictObject({
    mode: z.enum(['new', 'republish']),
    months: z.preprocess((value) => finiteNumberOf(value) ?? value, publishMonths),
    projectId: publishProjectId,
    slug: pageSlug,
  }),
  project: z.strictObject({ projectId: publishProjectId }),
  projectSlug: z.strictObject({ projectId: publishProjectId, slug: pageSlug }),
  page: z.strictObject(page),
  secret: z.strictObject({ ...page, password: z.string() }),
  visibility: z.strictObject({ ...page, paused: z.boolean() }),
  selection: z.strictObject({ organizationId: organizationId.nullable(), publishId: uuid.optional() }),
};

export function createVrPublishV2DesktopBridge({ syncPersonalSource }: { syncPersonalSource: SyncPersonalSource }) {
  const client = createVrPublishV2ServerClient();
  const operation = createVrPublishV2Execution({ syncPersonalSource, client });
  const incremental = createVrIncrementalPublishExecution({ syncPersonalSource, pages: client });
  const { assertCurrent } = createPublishScope('vr_publish_account_changed');
  let isBusy = false;
  /** The tour that is in the second round of its first publication. Its page is online, so canceling is too late. */
  let onlineTourId: TourId | null = null;
  /** The window that shows the progress. */
  let viewer: ChannelEvent | null = null;

  async function answer<Payload extends object>(
    event: ChannelEvent,
    work: (scope: AccountScope) => Promise<Payload>,
  ): Answer<Payload> {
    try {
      assertSender(event);
      const scope = captureScope();
      const payload = await work(scope);
      assertCurrent(scope);
      return { success: true, ...payload };
    } catch (error) {
      return publishFailure(error);
    }
  }

  /** Allows only one start or recovery at a time in the whole program. */
  async function runExclusively<Result>(work: () => Promise<Result>): Promise<Result> {
    if (isBusy) throw codedError('vr_publish_already_running');
    isBusy = true;
    try {
      return await work();
    } finally {
      isBusy = false;
    }
  }

  function reportTo(event: ChannelEvent, fallback?: VrPublishProgress['stage']) {
    viewer = event;
    return (progress: Partial<VrPublishProgress>): void => relay(viewer ?? event, progress, fallback);
  }

  async function publish(
    input: VrPublishInput,
    mode: 'new' | 'republish',
    scope: AccountScope,
    report: (progress: Partial<VrPublishProgress>) => void,
  ): Promise<VrPublishResult> {
    const isIncremental = mode === 'republish' && (incremental.ingressEnabled() || incremental.recoveryEnabled());
    const isBlocked = isIncremental ? operation.hasPending(input.projectId, scope) : incremental.hasAnyPending(scope);
    if (await isBlocked) throw codedError('vr_publish_recovery_required');
    if (isIncremental) return sanitizeCompleted(await incremental.publish(input, scope, report), input.slug);
    if (mode === 'new' && !incremental.ingressEnabled()) throw codedError('vr_incremental_execution_ingress_disabled');
    const created = await operation.publish(input, scope, (progress) => {
      // A new page is complete only after its second step, so don't report the end of the first one.
      if (mode !== 'new' || progress.stage !== 'completed') report(progress);
    });
    assertCurrent(scope);
    if (mode === 'new') {
      onlineTourId = input.projectId;
      await incremental.publish(input, scope, report).finally(() => {
        onlineTourId = null;
      });
    }
    return sanitizeCompleted(created.result, input.slug);
  }

  return Object.freeze({
    /** Returns true while the tour is being published, or an interrupted publication of it is being completed. */
    isRunning: (tourId: TourId): boolean => operation.isRunning(tourId) || incremental.isRunning(tourId),

    /** Returns the assets that unfinished publications still need, so that the cleanup keeps them. */
    async listPinnedAssetIds(): Promise<readonly string[]> {
      return [...(await incremental.listPinnedAssetIds()), ...(await operation.listPinnedAssetIds())];
    },

    /** For use inside the main process: returns the pages of the user or of a team. */
    async publishedPages(organizationId?: string): Promise<VrPublishedPage[]> {
      const scope = captureScope();
      const { items } = localTeamPublishRows(await client.list(scope, organizationId), organizationId);
      assertCurrent(scope);
      return listOf(items) as VrPublishedPage[];
    },

    async capability(event: ChannelEvent): Answer<Omit<VrPublishCapability, 'success'>> {
      try {
        assertSender(event);
      } catch (error) {
        return publishFailure(error);
      }
      const [isOperation, isIngress] = [operation.enabled(), incremental.ingressEnabled()];
      const enabled = isOperation || isIngress || incremental.recoveryEnabled();
      return {
        success: true,
        enabled,
        managementEnabled: enabled,
        createEnabled: isOperation && isIngress,
        updateEnabled: isOperation || isIngress,
      };
    },

    /**
     * The main process must determine the tour and its team. Never pass on a value from the window. `readSource` can take
     * minutes. Call it only after the check of the window, which may close in the meantime.
     */
    start: (event: ChannelEvent, sent: unknown, readSource: () => Promise<PublishSource>): Answer<VrPublishResult> =>
      answer(event, async (scope) => {
        const { mode, ...asked } = readInput(inputs.start, sent);
        requireFreeName(asked.slug);
        return runExclusively(async () => {
          const report = reportTo(event);
          const { tour, teamSource } = await readSource();
          const source = normalizeTeamSource(teamSource, asked.projectId);
          const input: VrPublishInput = Object.freeze({ ...asked, tour, ...(source && { teamSource: source }) });
          return publish(input, mode, scope, report);
        });
      }),

    /** Reports the progress of the running publication to this window, because the one that started it was closed. */
    follow(event: ChannelEvent): void {
      assertSender(event);
      viewer = event;
    },

    /**
     * Completes the interrupted publications of both protocols, or discards them. Without the second, a tour that is too
     * large for the connection would block all other publications.
     */
    recover: (event: ChannelEvent, sent?: unknown): Answer<{ results: VrPublishResult[] }> =>
      answer(event, (scope) =>
        runExclusively(async () => {
          const isDiscarding = recordOf(sent).discard === true;
          const report = reportTo(event, 'recovering');
          const finished = await finishEach([incremental, operation], async ({ discardPending, recover }) =>
            isDiscarding ? discardPending(scope) : recover(scope, report),
          );
          return {
            results: finished.flat().map((result) => sanitizeCompleted('result' in result ? result.result : result)),
          };
        }),
      ),

    pending: (event: ChannelEvent): Answer<{ pending: boolean }> =>
      answer(event, async (scope) => ({
        pending: !isBusy && ((await incremental.hasAnyPending(scope)) || (await operation.hasAnyPending(scope))),
      })),

    cancel: (event: ChannelEvent, sent: unknown): Answer<{ cancelRequested: boolean }> =>
      answer(event, async () => {
        const { projectId } = readInput(inputs.project, sent);
        const stopped = [operation.cancel(projectId), projectId !== onlineTourId && incremental.cancel(projectId)];
        return { cancelRequested: stopped.includes(true) };
      }),

    list: (event: ChannelEvent, sent: unknown, team: TeamReadContext | null) =>
      answer(event, async (scope) => {
        const selection = isRecord(sent) ? readInput(inputs.selection, sent) : null;
        const owner = selection ? selection.organizationId : team?.organizationId;
        return localTeamPublishRows(
          await client.list(scope, owner ?? undefined, selection?.publishId),
          owner ?? undefined,
        );
      }),

    status: (event: ChannelEvent, sent: unknown, team: TeamReadContext | null) =>
      answer(event, async (scope) => {
        const projectId = team?.projectId ?? readInput(inputs.project, sent).projectId;
        return localTeamPublishRows(await client.status(projectId, scope, team?.organizationId), team?.organizationId);
      }),

    slug: (event: ChannelEvent, sent: unknown, team: TeamReadContext | null) =>
      answer(event, async (scope) => {
        const { projectId, slug } = readInput(inputs.projectSlug, sent);
        return recordAnswer(await client.slug(team?.projectId ?? projectId, slug, scope, team?.organizationId));
      }),

    setReportPassword: (event: ChannelEvent, sent: unknown, team: TeamReadContext | null) =>
      answer(event, async (scope) => {
        const { slug, password, organizationId } = readInput(inputs.secret, sent);
        if (!/^[0-9]{6}$/.test(password)) throw codedError('vr_report_access_code_invalid');
        return recordAnswer(await client.setReportPassword(slug, password, scope, ownerOf(organizationId, team)));
      }),

    revealReportAccessCode: (event: ChannelEvent, sent: unknown, team: TeamReadContext | null) =>
      answer(event, async (scope) => {
        const { slug, organizationId } = readInput(inputs.page, sent);
        return client.revealReportAccessCode(slug, scope, ownerOf(organizationId, team));
      }),

    setVisibility: (event: ChannelEvent, sent: unknown) =>
      answer(event, async (scope) => {
        const { slug, paused, organizationId } = readInput(inputs.visibility, sent);
        return recordAnswer(await client.setVisibility(slug, paused, scope, organizationId ?? undefined));
      }),

    disableReport: (event: ChannelEvent, sent: unknown, team: TeamReadContext | null) =>
      answer(event, async (scope) => {
        const { slug, organizationId } = readInput(inputs.page, sent);
        return recordAnswer(await client.disableReport(slug, scope, ownerOf(organizationId, team)));
      }),

    resetReportStats: (event: ChannelEvent, sent: unknown, team: TeamReadContext | null) =>
      answer(event, async (scope) => {
        const { slug, password, organizationId } = readInput(inputs.secret, sent);
        const isLong = Buffer.byteLength(password) > REPORT_PASSWORD_MAX_BYTES;
        if (password.length < REPORT_PASSWORD_MIN_LENGTH || isLong) throw codedError('vr_report_password_invalid');
        const owner = ownerOf(organizationId, team);
        return client.resetReportStats(slug, password, scope, () => assertCurrent(scope), owner);
      }),
  });
}

/** Refuses other windows, and frames inside the builder's page. */
function assertSender({ sender, senderFrame }: ChannelEvent): void {
  const isBuilder =
    senderFrame !== null &&
    !senderFrame.parent &&
    !sender.destroyed &&
    rendererBridgeRoleFromUrl(senderFrame.url) === 'vrBuilder';
  if (!isBuilder) throw codedError('vr_publish_ipc_sender_invalid');
}

function captureScope(): AccountScope {
  if (!auth.getCurrentSession()) throw codedError('not_authenticated');
  if (!auth.isCurrentSessionUsable()) throw codedError('auth_session_unavailable');
  const { userId, generation } = auth.captureAccountScope();
  if (!uuid.safeParse(userId).success) throw codedError('vr_publish_account_scope_invalid');
  return Object.freeze({ userId, generation });
}

/** Checks the name before anything is sent, because a page with a reserved name could be published but never opened. */
function requireFreeName(slug: string): void {
  try {
    assertValidSlug(slug);
  } catch (cause) {
    throw codedError('vr_publish_slug_reserved', { cause });
  }
}

function relay(
  { sender, senderFrame }: ChannelEvent,
  progress: Partial<VrPublishProgress>,
  fallback: VrPublishProgress['stage'] = 'preparing',
): void {
  if (sender.destroyed || senderFrame?.destroyed) return;
  const { stage = fallback, percent, completed, total } = progress;
  const count = (value: unknown) => Math.max(0, finiteNumberOf(value) ?? 0);
  try {
    sendEvent(sender, 'vr-builder:publish-v2-progress', {
      stage: STAGES.includes(stage) ? stage : 'preparing',
      percent: Math.min(100, count(percent)),
      completed: count(completed),
      total: count(total),
    });
  } catch {
    // The window is closing. Continue with the publication.
  }
}

function sanitizeCompleted({ operationId, publishId }: { operationId: string; publishId: string }, slug?: string) {
  const publishUrl = slug ? publishUrlOf(slug) : null;
  return Object.freeze({ success: true, status: 'completed', operationId, publishId, publishUrl } as const);
}

/** Replaces the server's ids of team tours with the local ones, which the window uses. */
function localTeamPublishRows(answer: unknown, organizationId: string | undefined): Record<string, unknown> {
  const { items, publish, ...rest } = recordAnswer(answer);
  const local = (row: unknown) => {
    if (!organizationId || !isRecord(row) || typeof row.projectId !== 'string') return row;
    const { projectId: sourceProjectId } = row;
    const projectId = teamSources.localProjectId({ organizationId, projectId: sourceProjectId });
    return { ...row, sourceProjectId, organizationId, projectId };
  };
  return {
    ...rest,
    ...(items !== undefined && { items: listOf(items).map(local) }),
    ...(publish !== undefined && { publish: local(publish) }),
  };
}

function recordAnswer(answer: unknown): Record<string, unknown> {
  return isRecord(answer) ? { ...answer } : {};
}

function ownerOf(asked: string | null | undefined, team: TeamReadContext | null): string | undefined {
  return (asked === undefined ? team?.organizationId : asked) ?? undefined;
}

function readInput<Schema extends z.ZodType>(schema: Schema, sent: unknown): z.output<Schema> {
  return readExact(schema, sent, () => codedError('vr_publish_input_invalid'));
}

/** The answer of a failed request, with a code for which the window has a message. */
export function publishFailure(error: unknown): Failure {
  const own = codeOf(error) ?? messageOf(error);
  // A source code means that the tour could not be saved to its cloud copy, usually because it is open or newer on
  // another computer.
  const code = WINDOW_CODES.get(own) ?? own.replace(/^vr_(?=(personal|team)_source_)/, 'vr_publish_');
  if (SAFE_CODE.test(code)) return { success: false, code };
  console.warn('[vr] publishing failed:', code);
  const isUnreachable = isNetworkFailure(error) || isUncertain(error) || Number(recordOf(error).status) >= 500;
  return { success: false, code: isUnreachable ? 'vr_publish_server_unavailable' : 'vr_publish_desktop_failed' };
}
