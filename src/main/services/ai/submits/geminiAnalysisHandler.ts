/**
 * Handles "gemini:analyze" and "fal:sam-segment", which recognize what an image shows. Each sends one request and
 * starts no job.
 */

import type {
  RefusedSubmit,
  SceneAnalysisFailure,
  SceneAnalysisRequest,
  SegmentationRequest,
} from '../../../../shared/channels/ai.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { compactTextOf, isRecord, type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { createSamFallbackResults } from '../images/samKeywords.ts';
import { accountChangedErrorResult } from '../jobs/paidAiRequestAccountScope.ts';
import { withAccountOf } from './requestAccount.ts';
import type { SubmitHost } from './submitHost.ts';

/**
 * normalizeAnalysisScene looks through this list after PLACES. It compares these words in the
 * compact form of compactTextOf, whereas places need only match in lower case.
 */
const SCENES = ['detail-edit', 'material-surfaces'];
const PLACES = ['interior', 'exterior'];

type AnalysisHost = Pick<SubmitHost, 'session' | 'server'>;

/**
 * A success reaches the window as the bare analysis result, without a wrapper. Failures are
 * returned rather than thrown, and can be told apart by `__geminiAnalysisError`.
 */
export function createSceneAnalysis({ session, server }: AnalysisHost) {
  return async (request: SceneAnalysisRequest): Promise<SceneAnalysisFailure | LooseRecord> => {
    const answer = await withAccountOf(request, session, async (account) => {
      const scene = normalizeAnalysisScene(request.scene);
      // The scene and the account scope come after the spread, so they replace fields of the same
      // name in the window's request.
      const question = { ...request, scene, expectedAccountScope: account.scope };
      try {
        const analysis = await server.analyzeScene(question);
        if (!analysis) throw codedError('analysis_failed', { message: 'Analysis failed.' });
        // The wrapper marks a success for the check below. A bare result could have a `success`
        // field of its own and be taken for a refusal.
        return { result: analysis.result };
      } catch (error) {
        return analysisFailure(error);
      }
    });
    if ('result' in answer) return answer.result as LooseRecord;
    // A failure from the callback has neither `result` nor `success`. An answer with `success` is
    // therefore the refusal of withAccountOf, and is converted to the failure shape that this
    // channel uses.
    return 'success' in answer ? analysisFailure(accountChangedErrorResult()) : answer;
  };
}

export function createSegmentation({ session, server }: AnalysisHost) {
  return (request: SegmentationRequest): Promise<readonly LooseRecord[] | RefusedSubmit> =>
    withAccountOf(request, session, async ({ scope: expectedAccountScope }) => {
      if (!server.isConfigured()) {
        const message = 'SAM segmentation requires the paid AI server.';
        throw codedError('paid_ai_server_not_configured', { message });
      }
      const answer = await server.segmentFalSam({ ...request, expectedAccountScope });
      if (!answer) throw codedError('invalid_server_response', { message: 'The segmentation has no answer.' });
      // An empty array is a valid answer and is returned as it is. A result of another type leads
      // to the fallback, which is built from the elements of the request that are records, or from
      // an empty list.
      if (Array.isArray(answer.result)) return answer.result;
      const { elements } = request;
      return createSamFallbackResults(Array.isArray(elements) ? elements.filter(isRecord) : []);
    });
}

/**
 * Converts the spellings that windows use to the server's. Unknown words are passed on, because the server may know
 * them.
 */
export function normalizeAnalysisScene(scene: unknown): string {
  const word = textOf(scene);
  // "Interior" becomes "interior" here. A word that is in neither list is returned with its
  // capitals, because only the comparison uses lower case.
  const place = PLACES.find((known) => known === word.toLowerCase());
  return place ?? SCENES.find((known) => compactTextOf(known) === compactTextOf(word)) ?? word;
}

/**
 * `providerAttempted` is copied only if it is a boolean, so a missing field means that the error
 * did not say.
 */
function analysisFailure(error: unknown): SceneAnalysisFailure {
  const { providerAttempted } = recordOf(error);
  return {
    __geminiAnalysisError: true,
    error: {
      code: codeOf(error) ?? 'analysis_failed',
      message: messageOf(error) || 'Analysis failed.',
      ...(typeof providerAttempted === 'boolean' && { providerAttempted }),
    },
  };
}
