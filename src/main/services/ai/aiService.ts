/** The AI features, as the program starts them. Nothing of them is loaded before a window asks for one. */
import type { AiCalls } from '../../../shared/channels/ai.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { answerUnavailable, unavailableAnswer } from '../../bridge/unavailableChannels.ts';
import type { RegisterDurableCollaborationAuthority } from '../project/collaboration/connectionParts.ts';
import type { DurableBoard, ProjectNeighbours } from '../project/projectNeighbours.ts';

const submits = () => import('./submits/index.ts');
const jobs = () => import('./jobs/index.ts');

/** Who answers a request for AI work. */
const SUBMIT_HANDLERS = {
  'text-to-image:submit': 'handleTextToImageSubmit',
  'render:submit': 'handleRenderSubmit',
  'bg-remove:submit': 'handleBgRemoveSubmit',
  'magic-erase:submit': 'handleMagicEraseSubmit',
  'upscale:submit': 'handleUpscaleSubmit',
  'detail-edit:prepare-provider-input': 'handleDetailEditPrepareProviderInput',
  'gemini:analyze': 'handleGeminiAnalyze',
  'fal:sam-segment': 'handleFalSamSegment',
} as const satisfies Partial<Record<keyof AiCalls, string>>;

export const aiService = {
  register(channels: AppChannels): void {
    for (const [channel, name] of Object.entries(SUBMIT_HANDLERS)) {
      channels.handle(channel as keyof typeof SUBMIT_HANDLERS, async (request) => {
        const handlers: Record<string, unknown> = await submits();
        const handler = handlers[name];
        return typeof handler === 'function' ? handler(request) : unavailableAnswer('ai');
      });
    }
    channels.handle('job:list', async (request) => (await jobs()).handleJobList(request));
    channels.handle('job:cancel', async (request) => (await jobs()).handleJobCancel(request));
    channels.handle('job:issue-materialization-proof', async (request) =>
      (await jobs()).handleJobIssueMaterializationProof(request),
    );
    channels.handle('job:update-lifecycle', async (request) => (await jobs()).handleJobUpdateLifecycle(request));
    answerUnavailable(channels, 'ai', [
      'seamless:submit',
      'seamless-pro:submit',
      'seamless-texture:submit',
      'texture:submit',
      'threed:submit',
      'tile-manager:submit',
      'layer:analyze',
      'layer:composite',
      'video:submit',
      'video:recover-pending',
    ]);
    answerUnavailable(channels, 'threed', [
      'download-plugin',
      'download-to-temp',
      'save-glb-local',
      'delete-glb-local',
      'get-glb-local-path',
      'convert-and-save',
      'check-converted',
      'threed:resolve-model-asset',
      'check-sketchup',
      'send-to-sketchup',
      'threed:server-status',
    ]);
  },
};

/** Stored boards are where the results of AI jobs are looked for before anybody lets go of the jobs. */
export const durableBoardObservers = {
  observeDurableBoardSnapshot: async (board: DurableBoard) =>
    (await jobs()).materializationProofs.observeDurableBoardSnapshot(board),
  registerDurableCollaborationAuthority: async (authority: Parameters<RegisterDurableCollaborationAuthority>[0]) =>
    (await jobs()).materializationProofs.registerDurableCollaborationAuthority(authority),
} satisfies Pick<ProjectNeighbours, 'observeDurableBoardSnapshot'> & Record<string, unknown>;
