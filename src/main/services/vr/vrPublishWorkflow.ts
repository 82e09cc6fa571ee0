/** Determines who owns a published tour, and updates its cloud copy. The publishing itself is in `publishing/`. */

import type { ChannelEvent } from '../../../desktop/contract.ts';
import type { VrPublishRequest } from '../../../shared/channels/vrBuilder.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { TourId } from '../../../shared/ids.ts';
import { isActivePublishRow } from '../../../shared/vr/publishing/vrPublishLifecyclePolicy.ts';
import { objectOf, stringOf } from '../../../shared/vr/values.ts';
import { requireVrAccountContext } from './account/vrAccountScope.ts';
import { readStoredProject } from './projects/vrProjectFile.ts';
import type { PublishSource } from './publishing/publishInput.ts';
import {
  createVrPublishV2DesktopBridge,
  publishFailure,
  type TeamReadContext,
} from './publishing/vrPublishV2DesktopBridge.ts';
import type { OpenedSource, VrSourceCoordinator } from './sources/vrSourceCoordinator.ts';
import { type SourceTarget, TEAM_PROJECT_PREFIX } from './sources/vrSourceFamilies.ts';
import type { SaveOptions } from './sources/vrSourceSaving.ts';
import type { createVrActiveProjects } from './vrActiveProjects.ts';

export interface VrPublishWorkflowParts {
  env: NodeJS.ProcessEnv;
  team: VrSourceCoordinator;
  personal: VrSourceCoordinator;
  active: Pick<ReturnType<typeof createVrActiveProjects>, 'current' | 'whenSettled'>;
  resolveTeam: (localId: string) => Promise<Required<SourceTarget>>;
}

interface RunningPublication {
  userId: string;
  request: VrPublishRequest;
  result: Promise<object>;
}

export function createVrPublishWorkflow({ env, team, personal, active, resolveTeam }: VrPublishWorkflowParts) {
  const syncPersonalPublishSource = ({ projectId, ...options }: { projectId: TourId } & SaveOptions) =>
    personal.synchronize({ projectId }, options);
  const bridge = createVrPublishV2DesktopBridge({ syncPersonalSource: syncPersonalPublishSource });
  /** The publications that were requested and have not ended, by tour. */
  const running = new Map<TourId, RunningPublication>();
  /** Set while interrupted publications are being completed. */
  let recovery: Omit<RunningPublication, 'request'> | null = null;
  const isOwn = ({ userId }: Pick<RunningPublication, 'userId'>) => userId === requireVrAccountContext().fence.userId;

  /** Returns null for a personal tour. If the request names no tour, the one in the builder is used. */
  async function publishReadContext(sent: unknown): Promise<TeamReadContext | null> {
    const id = stringOf(objectOf(sent).projectId) || active.current() || '';
    return id.startsWith(TEAM_PROJECT_PREFIX) ? resolveTeam(id) : null;
  }

  async function readSource(tourId: TourId): Promise<PublishSource> {
    // While a tour is being opened, a newer version from the cloud may replace it.
    await active.whenSettled();
    // Read the tour before its edits are sent, because sending the photos of a team tour can take minutes.
    const tour = await readStoredProject(tourId);
    if (!tourId.startsWith(TEAM_PROJECT_PREFIX)) return { tour };
    // The server publishes the team's copy, so all edits must be sent to it first.
    const target = await resolveTeam(tourId);
    const { revision } = await team.synchronize(target, {});
    return { tour, teamSource: { ...target, revision } };
  }

  /**
   * The first publication of a personal tour creates its cloud copy, which the builder keeps up to date. The window still
   * shows the local tour, so a newer cloud copy must not replace it.
   */
  async function openPersonalSession(tourId: TourId): Promise<object> {
    if (env.VR_PERSONAL_SOURCE_ENABLED !== '1' || active.current() !== tourId) return {};
    const opened: OpenedSource | null = await personal
      .open({ projectId: tourId }, { keepLocal: true })
      .catch((error) => {
        // Ignore the error: the tour is published, and the next time it is opened this is tried again.
        console.warn('[vr] the cloud copy of a published tour could not be opened:', error);
        return null;
      });
    if (!opened) return {};
    const { project, ...status } = opened;
    return { personalSourceSession: { projectId: tourId, source: project.personalSource, status } };
  }

  async function start(projectId: TourId, sent: unknown, event: ChannelEvent) {
    const publish = () => bridge.start(event, sent, () => readSource(projectId));
    if (projectId.startsWith(TEAM_PROJECT_PREFIX) || personal.has(projectId)) return publish();
    return personal.keepSession({ projectId }, async () => {
      const result = await publish();
      // A publication that failed or was canceled can have created the cloud copy, too.
      const hasCopy = result.success || personal.has(projectId);
      return hasCopy ? { ...result, ...(await openPersonalSession(projectId)) } : result;
    });
  }

  return {
    syncPersonalPublishSource,
    isPublishing: (tourId: TourId) => running.has(tourId) || bridge.isRunning(tourId),
    hasRunningPublication: () => running.size > 0 || recovery !== null,
    listPinnedAssetIds: bridge.listPinnedAssetIds,

    publishedPages: async ({ organizationId }: { organizationId?: string }) => ({
      pages: await bridge.publishedPages(organizationId),
    }),

    async isPublished(localId: string, organizationId?: string): Promise<boolean> {
      const pages = await bridge.publishedPages(organizationId);
      return pages.some((page) => page.projectId === localId && isActivePublishRow(page));
    },

    publishing: {
      'vr-builder:publish-v2-capability': (_sent: unknown, event: ChannelEvent) => bridge.capability(event),
      async 'vr-builder:publish-v2-start'(sent: unknown, event: ChannelEvent) {
        const { follow, isPaused, ...request } = objectOf(sent);
        const projectId = stringOf(request.projectId);
        const known = running.get(projectId);
        if (follow === true) {
          // If it has just ended, the window has nothing to show.
          if (!known || !isOwn(known)) return publishFailure(codedError('vr_publish_cancelled'));
          bridge.follow(event);
          return known.result;
        }
        if (known) return publishFailure(codedError('vr_publish_already_running'));
        const result = start(projectId, request, event).finally(() => running.delete(projectId));
        const { userId } = requireVrAccountContext().fence;
        running.set(projectId, { userId, request: { ...request, isPaused } as unknown as VrPublishRequest, result });
        return result;
      },
      async 'vr-builder:publish-v2-pending'(_sent: unknown, event: ChannelEvent) {
        const answer = await bridge.pending(event);
        const publication = [...running.values()].find(isOwn);
        const isRecovering = recovery !== null && isOwn(recovery);
        return {
          ...answer,
          ...(publication && { running: publication.request }),
          ...(isRecovering && { pending: true, isRecovering }),
        };
      },
      async 'vr-builder:publish-v2-recover'(sent: unknown, event: ChannelEvent) {
        if (recovery && isOwn(recovery)) {
          // Another dialog has started it, or a window that has closed since.
          bridge.follow(event);
          return recovery.result;
        }
        const result = bridge.recover(event, sent);
        if (recovery || objectOf(sent).discard === true) return result;
        const { userId } = requireVrAccountContext().fence;
        recovery = { userId, result };
        return result.finally(() => {
          recovery = null;
        });
      },
      'vr-builder:publish-v2-cancel': (sent: unknown, event: ChannelEvent) => bridge.cancel(event, sent),
      'vr-builder:publish-v2-list': async (sent: unknown, event: ChannelEvent) =>
        bridge.list(event, sent, await publishReadContext(null)),
      'vr-builder:publish-v2-status': async (sent: unknown, event: ChannelEvent) =>
        bridge.status(event, sent, await publishReadContext(sent)),
      'vr-builder:publish-v2-slug': async (sent: unknown, event: ChannelEvent) =>
        bridge.slug(event, sent, await publishReadContext(sent)),
      'vr-builder:publish-v2-report-password': async (sent: unknown, event: ChannelEvent) =>
        bridge.setReportPassword(event, sent, await publishReadContext(null)),
      'vr-builder:publish-v2-report-access-code': async (sent: unknown, event: ChannelEvent) =>
        bridge.revealReportAccessCode(event, sent, await publishReadContext(null)),
      'vr-builder:publish-v2-visibility': (sent: unknown, event: ChannelEvent) => bridge.setVisibility(event, sent),
      'vr-builder:publish-v2-report-disable': async (sent: unknown, event: ChannelEvent) =>
        bridge.disableReport(event, sent, await publishReadContext(null)),
      'vr-builder:publish-v2-report-stats-reset': async (sent: unknown, event: ChannelEvent) =>
        bridge.resetReportStats(event, sent, await publishReadContext(null)),
    },
  };
}
