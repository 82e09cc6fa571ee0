/** The channels of the VR builder. Each request runs for the account that is signed in when it arrives. */
import type { ChannelEvent } from '../../../desktop/contract.ts';
import type { VrBuilderCalls } from '../../../shared/channels/vrBuilder.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import { type AppChannels, handleChannels } from '../../bridge/channels.ts';
import { rendererBridgeRoleFromUrl } from '../../security/rendererBridgePolicy.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { runBeforeSignOut } from '../../supabase/auth/beforeSignOut.ts';
import type { VrBuilderOpened, VrBuilderWork } from '../window/vrBuilderWindow.ts';
import { hasStoredTours } from './account/vrPathBoundary.ts';
import type { DialogHost } from './exports/exportDestination.ts';

export interface VrBuilderServiceParts {
  host: DialogHost;
  openWindow: (channels: AppChannels, work: VrBuilderWork) => Promise<VrBuilderOpened>;
}

type Workflow = Awaited<ReturnType<typeof openWorkflow>>;
type PublishChannel = keyof Workflow['publishing'];
type ProjectChannel = Exclude<keyof VrBuilderCalls, PublishChannel | 'vr-builder:open-window'>;
/** Errors are thrown, so an operation returns only the fields of a successful answer. */
type PayloadOf<Answer> = Answer extends { success: true } ? Omit<Answer, 'success'> : never;

type Operations = {
  [Name in ProjectChannel]: (
    workflow: Workflow,
    sent: NonNullable<VrBuilderCalls[Name]['argument']>,
    event: ChannelEvent,
  ) => Promise<PayloadOf<VrBuilderCalls[Name]['answer']>>;
};

const OPERATIONS: Operations = {
  'vr-builder:create-project': (workflow, sent) => workflow.create(sent),
  'vr-builder:load-project': (workflow, sent) => workflow.load(sent),
  'vr-builder:save-config': (workflow, sent) => workflow.save(sent),
  'vr-builder:team-source': (workflow, sent) => workflow.teamSource(sent),
  'vr-builder:list-projects': (workflow, sent) => workflow.list(sent),
  'vr-builder:delete-project': (workflow, sent) => workflow.remove(sent),
  'vr-builder:duplicate-project': (workflow, sent) => workflow.duplicate(sent),
  'vr-builder:import-panorama': (workflow, sent) => workflow.importPanorama(sent),
  'vr-builder:import-project-as-type': (workflow, sent) => workflow.importAsType(sent),
  'vr-builder:import-media': (workflow, sent) => workflow.importInfoMedia(sent),
  'vr-builder:get-asset-url': (workflow, sent) => workflow.getAssetFileUrl(sent),
  'vr-builder:export-zip': (workflow, sent, event) => workflow.exportZip(sent, event),
  'vr-builder:export-vrproj': (workflow, sent, event) => workflow.exportArchive(sent, event),
  'vr-builder:import-vrproj': (workflow, sent, event) => workflow.importArchive(sent, event),
  'vr-builder:published-pages': (workflow, sent) => workflow.publishedPages(sent),
};

const { VR_BUILDER } = IPC_CHANNELS;

/** Not during the start of the program, which it would delay. */
const SEND_AFTER_MS = 15_000;
const MAX_RETRY_MS = 10 * 60_000;

/** These operations build their complete answers themselves, including errors. */
const PUBLISH_CHANNELS: readonly PublishChannel[] = [
  VR_BUILDER.PUBLISH_V2_CAPABILITY,
  VR_BUILDER.PUBLISH_V2_START,
  VR_BUILDER.PUBLISH_V2_CANCEL,
  VR_BUILDER.PUBLISH_V2_PENDING,
  VR_BUILDER.PUBLISH_V2_RECOVER,
  VR_BUILDER.PUBLISH_V2_LIST,
  VR_BUILDER.PUBLISH_V2_STATUS,
  VR_BUILDER.PUBLISH_V2_SLUG,
  VR_BUILDER.PUBLISH_V2_REPORT_PASSWORD,
  VR_BUILDER.PUBLISH_V2_REPORT_ACCESS_CODE,
  VR_BUILDER.PUBLISH_V2_VISIBILITY,
  VR_BUILDER.PUBLISH_V2_REPORT_DISABLE,
  VR_BUILDER.PUBLISH_V2_REPORT_STATS_RESET,
];

export function createVrBuilderService({ host, openWindow }: VrBuilderServiceParts) {
  let opened: ReturnType<typeof openWorkflow> | null = null;
  let sending: NodeJS.Timeout | undefined;

  /**
   * Rejects the call if the account has changed, so that an answer for one account never reaches the window of another.
   */
  async function answer(event: ChannelEvent, run: (workflow: Workflow) => Promise<object>): Promise<object> {
    requireAppWindow(event);
    opened ??= openWorkflow(host, () => sendUnsentEditsIn(SEND_AFTER_MS));
    const workflow = await opened;
    return workflow.runVrAccountOperation(async () => {
      try {
        await workflow.prepareStorage();
        return await run(workflow);
      } catch (error) {
        return { success: false, error: codeOf(error) ?? errorTextForPage(error, 'vr_builder_request_failed') };
      }
    });
  }

  /** Repeats until the cloud has the edits of all closed tours. */
  function sendUnsentEditsIn(delayMs: number): void {
    clearTimeout(sending);
    sending = setTimeout(async () => {
      try {
        // Don't load the modules for users who have no tours.
        if (!opened && !(await hasStoredTours())) return;
        opened ??= openWorkflow(host, () => sendUnsentEditsIn(SEND_AFTER_MS));
        const { runVrAccountOperation, prepareStorage, sendUnsentEdits } = await opened;
        const isComplete = await runVrAccountOperation(() => prepareStorage().then(sendUnsentEdits));
        if (!isComplete) sendUnsentEditsIn(Math.min(2 * delayMs, MAX_RETRY_MS));
      } catch (error) {
        // The next sign-in tries again.
        console.warn('[vr] unsent edits stay on this computer:', messageOf(error));
      }
    }, delayMs).unref();
  }

  return {
    register(channels: AppChannels): void {
      authSessionProvider.subscribeSessionChanges(({ usable }) => usable && sendUnsentEditsIn(SEND_AFTER_MS));
      if (authSessionProvider.isCurrentSessionUsable()) sendUnsentEditsIn(SEND_AFTER_MS);
      channels.handle(
        VR_BUILDER.OPEN_WINDOW,
        (_, event) => answer(event, (workflow) => openWindow(channels, workflow.window)) as never,
      );
      channels.on(VR_BUILDER.EXPORT_CANCEL, async (_, { sender }) => (await opened)?.cancelExports(sender));
      handleChannels(channels, Object.keys(OPERATIONS) as ProjectChannel[], (name, sent, event) => {
        const operation = OPERATIONS[name] as (
          workflow: Workflow,
          sent: unknown,
          event: ChannelEvent,
        ) => Promise<object>;
        return answer(event, async (workflow) => ({
          success: true,
          ...(await operation(workflow, sent ?? {}, event)),
        }));
      });
      handleChannels(channels, PUBLISH_CHANNELS, (name, sent, event) =>
        answer(event, (workflow) => workflow.publishing[name](sent, event)),
      );
    },
  };
}

/** Refuses requests from other pages and from frames. */
function requireAppWindow({ senderFrame }: ChannelEvent): void {
  const role = senderFrame && !senderFrame.parent && rendererBridgeRoleFromUrl(senderFrame.url);
  if (role !== 'main' && role !== 'vrBuilder') throw codedError('vr_builder_sender_invalid');
}

/** Loads the modules with the first request, because most runs of the program open no tour. */
async function openWorkflow(host: DialogHost, onWindowClosed: () => void) {
  const { createVrWorkflowHandlers } = await import('./vrWorkflow.ts');
  const workflow = createVrWorkflowHandlers(host);
  runBeforeSignOut(workflow.flushTours);
  const window: VrBuilderWork = {
    onClosed: async () => {
      await workflow.onWindowClosed();
      onWindowClosed();
    },
    isPublishing: workflow.hasRunningPublication,
  };
  return { ...workflow, window };
}
