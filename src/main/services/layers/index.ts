/** The layer engine, loaded with its first request. */
import { createLayerChannels } from './layerChannels.ts';

export const { handleLayerAnalyze, handleLayerComposite } = createLayerChannels();
