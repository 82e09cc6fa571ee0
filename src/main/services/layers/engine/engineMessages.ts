import type { CompositeInput, CompositeResult } from './layerComposite.ts';
import type { AnalysisInput, AnalyzedLayer } from './layerEngine.ts';

export type EngineOrder = { analyze: AnalysisInput } | { compose: CompositeInput };

/** Has one of the fields. */
export interface EngineAnswer {
  layer?: AnalyzedLayer;
  composite?: CompositeResult;
  error?: { code: string | null; message: string };
}
