/** The channels for 3D models on this computer. */
import { isConfigured } from '../server/paidAiServerClient.ts';
import { createLocalModels } from './localModels.ts';
import { createModelAssets } from './modelAssets.ts';
import { createModelConversion } from './modelConversion.ts';
import { createSketchUpBridge } from './sketchUpBridge.ts';

export { saveSketchUpPlugin } from './sketchUpPlugin.ts';

/**
 * Creates the model services once, when the module loads, so importers share them and their state,
 * such as the running downloads in modelAssets.ts.
 */
export const localModels = createLocalModels();
export const { resolveModelAssetLocalPath } = createModelAssets();
export const handleConvertAndSave = createModelConversion();
export const sketchUpBridge = createSketchUpBridge();
/**
 * A function, so the configuration is checked at each call.
 */
export const serverStatus = () => ({ serverConfigured: isConfigured() });
