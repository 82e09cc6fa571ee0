/** The channels on which pages send requests to the AI server. */
import { createSceneAnalysis, createSegmentation } from './geminiAnalysisHandler.ts';
import { createGeminiImageServerBridge } from './geminiImageServerBridge.ts';
import { createMagicEraseSubmit } from './magicEraseHandler.ts';
import { createRenderSubmit } from './renderHandler.ts';
import { createBgRemoveSubmit, createUpscaleSubmit } from './singleImageSubmit.ts';
import { submitHost } from './submitHost.ts';
import { createTextToImageSubmit } from './textToImageHandler.ts';
import { createSeamlessTextureSubmit, createTextureSubmit } from './textureSubmit.ts';
import { createThreeDSubmit } from './threeDSubmit.ts';
import { createVideoSubmit } from './videoSubmit.ts';

export { handleDetailEditPrepareProviderInput } from '../images/providerInput/providerInputs.ts';

/**
 * Created once when the module loads and shared by the two submits below, which can both send
 * image edits. The other handlers need only the host.
 */
const bridge = createGeminiImageServerBridge(submitHost);

export const handleTextToImageSubmit = createTextToImageSubmit(submitHost, bridge);
export const handleRenderSubmit = createRenderSubmit(submitHost, bridge);
export const handleBgRemoveSubmit = createBgRemoveSubmit(submitHost);
export const handleUpscaleSubmit = createUpscaleSubmit(submitHost);
export const handleMagicEraseSubmit = createMagicEraseSubmit(submitHost);
export const handleTextureSubmit = createTextureSubmit(submitHost);
export const handleSeamlessTextureSubmit = createSeamlessTextureSubmit(submitHost);
export const handleThreeDSubmit = createThreeDSubmit(submitHost);
export const handleVideoSubmit = createVideoSubmit(submitHost);
/**
 * This handler and the next one use only the session and the server of the host, so no job is
 * watched for them.
 */
export const handleGeminiAnalyze = createSceneAnalysis(submitHost);
export const handleFalSamSegment = createSegmentation(submitHost);
/**
 * Taken off its object, so it must work without `this`. The bridge calls the same function to
 * release prepared references, and here it is exported for callers outside the submits.
 */
export const { schedulePreSubmitPreparedReferenceCleanup } = submitHost.markers;
