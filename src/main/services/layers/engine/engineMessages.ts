/*
 * A request holds the input for either an analysis or a composition, and the answer brings back
 * its outcome.
 */
import type { CompositeInput, CompositeResult } from './layerComposite.ts';
import type { AnalysisInput, AnalyzedLayer } from './layerEngine.ts';

export type LayerEngineRequest = { analyze: AnalysisInput } | { compose: CompositeInput };

/** Exactly one of the fields is set. */
export interface EngineAnswer {
  layer?: AnalyzedLayer;
  composite?: CompositeResult;
  error?: { code: string | null; message: string };
}
