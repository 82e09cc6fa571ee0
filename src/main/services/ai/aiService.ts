/** The AI features as the program uses them. Their modules are loaded when a window first needs one. */

import type { Desktop } from '../../../desktop/contract.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { bindAssetStorePorts } from '../file/assets/assetStorePorts.ts';
import type { RegisterDurableCollaborationAuthority } from '../project/collaboration/connectionParts.ts';
import type { DurableBoard, ProjectExtensions } from '../project/projectExtensions.ts';

/**
 * Wrapping each import in a function delays loading until the first call. Later calls get the same
 * module instance from the module cache, so state kept inside these modules is shared by their
 * callers here. A static import of one of them would load it together with this file.
 */
const submits = () => import('./submits/index.ts');
const jobs = () => import('./jobs/index.ts');
const models = () => import('./models/index.ts');
const localResults = () => import('./localResults/index.ts');
const layers = () => import('../layers/index.ts');

/**
 * Registering is synchronous and loads none of the five modules above. `host` is kept only for the
 * plugin download.
 */
export const createAiService = (host: Pick<Desktop, 'application' | 'dialogs' | 'windows'>) => ({
  register(channels: AppChannels): void {
    bindAssetStorePorts({
      preparedReferences: {
        // The asset store receives this wrapper instead of the real function, so binding the port
        // doesn't load the submit modules. A failed import rejects the cleanup call and not the
        // registration.
        schedulePreSubmitPreparedReferenceCleanup: async (request) =>
          (await submits()).schedulePreSubmitPreparedReferenceCleanup(request),
      },
    });
    // The handlers that use a loader await it first and then look up their function, so the first
    // request also waits for the import. If the import fails, only that request is rejected and
    // the other channels stay registered.
    channels.handle('text-to-image:submit', async (request) => (await submits()).handleTextToImageSubmit(request));
    channels.handle('render:submit', async (request) => (await submits()).handleRenderSubmit(request));
    channels.handle('bg-remove:submit', async (request) => (await submits()).handleBgRemoveSubmit(request));
    channels.handle('magic-erase:submit', async (request) => (await submits()).handleMagicEraseSubmit(request));
    channels.handle('upscale:submit', async (request) => (await submits()).handleUpscaleSubmit(request));
    channels.handle('texture:submit', async (request) => (await submits()).handleTextureSubmit(request));
    channels.handle('seamless-texture:submit', async (request) =>
      (await submits()).handleSeamlessTextureSubmit(request),
    );
    channels.handle('threed:submit', async (request) => (await submits()).handleThreeDSubmit(request));
    channels.handle('video:submit', async (request) => (await submits()).handleVideoSubmit(request));
    // Nothing to do: `job:list` returns unfinished videos of the last start like all other jobs.
    channels.handle('video:recover-pending', async () => ({
      ok: true,
      scheduled: 0,
      skipped: true,
      reason: 'server_job_list_recovery',
      serverBacked: true,
    }));
    // This channel and the next three are answered by `localResults`, although three of them end
    // in `:submit`. Don't confuse `seamless:submit` with `seamless-texture:submit`, which goes to
    // `submits`.
    channels.handle('tile-manager:submit', async (request) => (await localResults()).handleTileManagerSubmit(request));
    channels.handle('bg-remove:store-result', async (request) => (await localResults()).handleCutOutResult(request));
    channels.handle('seamless:submit', async (request) => (await localResults()).handleSeamlessSubmit(request));
    channels.handle('seamless-pro:submit', async (request) => (await localResults()).handleSeamlessProSubmit(request));
    channels.handle('detail-edit:prepare-provider-input', async (request) =>
      (await submits()).handleDetailEditPrepareProviderInput(request),
    );
    channels.handle('gemini:analyze', async (request) => (await submits()).handleGeminiAnalyze(request));
    channels.handle('fal:sam-segment', async (request) => (await submits()).handleFalSamSegment(request));

    // The job channels and `durableBoardObservers` below load the same module, so they work on one
    // instance of its state.
    channels.handle('job:list', async (request) => (await jobs()).handleJobList(request));
    channels.handle('job:cancel', async (request) => (await jobs()).handleJobCancel(request));
    channels.handle('job:issue-materialization-proof', async (request) =>
      (await jobs()).handleJobIssueMaterializationProof(request),
    );
    channels.handle('job:update-lifecycle', async (request) => (await jobs()).handleJobUpdateLifecycle(request));
    channels.handle('layer:analyze', async (request) => (await layers()).handleLayerAnalyze(request));
    channels.handle('layer:composite', async (request) => (await layers()).handleLayerComposite(request));

    channels.handle('threed:server-status', async () => (await models()).serverStatus());
    channels.handle('threed:resolve-model-asset', async (request) =>
      (await models()).resolveModelAssetLocalPath(request),
    );
    channels.handle('save-glb-local', async (request) => (await models()).localModels.save(request));
    // The payload here is the bare task id, not a request object. The delete channel does the
    // same, and `download-to-temp` takes a bare URL.
    channels.handle('get-glb-local-path', async (taskId) => (await models()).localModels.addressOf(taskId));
    channels.handle('delete-glb-local', async (taskId) => (await models()).localModels.remove(taskId));
    channels.handle('check-converted', async (request) => (await models()).localModels.findConverted(request));
    channels.handle('download-to-temp', async (url) => (await models()).localModels.saveTemporarily(url));
    channels.handle('check-sketchup', async () => (await models()).sketchUpBridge.isConnected());
    channels.handle('send-to-sketchup', async (path) => (await models()).sketchUpBridge.send(path));
    // This is the one handler that needs the event and the host, so the unused request has to stay
    // as the first parameter.
    channels.handle('download-plugin', async (_request, event) => (await models()).saveSketchUpPlugin(event, host));
    channels.handle('convert-and-save', async (request) => (await models()).handleConvertAndSave(request));
  },
});

/** AI jobs are acknowledged only after their results have been found on boards that are stored. */
export const durableBoardObservers = {
  // A board snapshot can be the first thing to load the jobs module, even if no window has used a
  // job channel yet. Import errors reach the caller as a rejection.
  observeDurableBoardSnapshot: async (board: DurableBoard) =>
    (await jobs()).materializationProofs.observeDurableBoardSnapshot(board),
  // `satisfies` compares only the snapshot observer with `ProjectExtensions`. This function gets
  // its check from the parameter type, which follows the collaboration module.
  registerDurableCollaborationAuthority: async (authority: Parameters<RegisterDurableCollaborationAuthority>[0]) =>
    (await jobs()).materializationProofs.registerDurableCollaborationAuthority(authority),
} satisfies Pick<ProjectExtensions, 'observeDurableBoardSnapshot'> & Record<string, unknown>;
