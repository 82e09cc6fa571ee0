/** The channels of the layer engine, which is loaded with its first request. */
import { createLayerChannels } from './layerChannels.ts';

export const { handleLayerAnalyze, handleLayerComposite } = createLayerChannels();
