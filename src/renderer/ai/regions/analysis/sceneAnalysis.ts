/** Requests the analysis of a picture from the server. It doesn't store the result; see `nodeAnalysis.ts`. */
import type { SceneAnalysisRequest } from '../../../../shared/channels/ai.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent } from '../../../bridge/index.ts';
import {
  type AnalysisSnapshot,
  mergeAudit,
  normalizeAnalysis,
  normalizeAnalysisScene,
  normalizeExteriorAppearanceAnalysis,
} from './analysisItems.ts';
import { ANALYSIS_OPTIONS } from './analysisPromptData.ts';

export interface AnalyzedPicture {
  picture: Blob;
  sourceAssetId: string | null;
  sourceNodeId: string | null;
  /** The tool that requests the analysis, for the records of the server. */
  feature: string;
}

export interface SceneAnalysis extends AnalysisSnapshot {
  /**
   * The unprocessed answers in the order of the requests, without failed ones. The history reads
   * the model calls from their metadata.
   */
  answers: readonly LooseRecord[];
}

export type AnalysisStep = 'scene' | 'exterior' | 'wall' | 'ceiling' | 'floor';

/** Every room has these surfaces. If one is missing, a second analysis is requested. */
const AUDITED = ['floor', 'wall', 'ceiling'] as const;

/** The longer side in pixels. Buildings need more, because their details are smaller. */
const SIDES = { exterior: 2048, other: 1536 };

/**
 * Makes one to four requests, one after the other: a general one, then either one for a building
 * or one for each audited surface that is missing. The whole analysis fails if the general or the
 * building request does. A failed audit is skipped, unless the account has changed.
 */
export async function analyzeScene(
  picture: AnalyzedPicture,
  onStep: (step: AnalysisStep) => void = () => {},
): Promise<SceneAnalysis> {
  onStep('scene');
  const first = await requestSceneAnalysis('detail-edit', picture);
  const snapshot = normalizeAnalysis(first);
  // The model words the scene type freely, so it is normalized before the comparison. "Modern
  // architecture" counts as `exterior`, for example.
  if (normalizeAnalysisScene(snapshot.sceneType) === 'exterior') {
    onStep('exterior');
    const exterior = await requestSceneAnalysis('exterior', picture);
    const found = normalizeExteriorAppearanceAnalysis(exterior);
    const answers = [first, exterior];
    // If the second answer has no usable items, the first result is kept along with its scene
    // type. Both answers are returned either way, because both requests were made.
    return found.items.length ? { ...found, answers } : { ...snapshot, answers };
  }
  const answers = [first];
  let { items } = snapshot;
  for (const surface of AUDITED) {
    if (items.some((item) => item.surface === surface)) continue;
    onStep(surface);
    // If the second analysis fails, the first result is used.
    const audit = await requestSceneAnalysis('interior', picture, surface).catch((error) => {
      // The remaining audits would run for a different account than the first request, so the
      // analysis ends here.
      if (error.code === ACCOUNT_CHANGED) throw error;
      return null;
    });
    if (!audit) continue;
    answers.push(audit);
    // Only items of the requested surface are taken over. If the audit of the floor also lists a
    // ceiling, that one is ignored and the ceiling gets its own request.
    items = mergeAudit(items, normalizeAnalysis(audit).items, surface);
  }
  return { ...snapshot, items, answers };
}

/** Returns true if the account has used all its analyses for today, so that trying again is useless. */
export function isDailyLimit(error: unknown): boolean {
  return codeOf(error) === 'analysis_daily_limit_exceeded';
}

const ACCOUNT_CHANGED = 'paid_ai_account_changed';

async function requestSceneAnalysis(
  wanted: string,
  { picture, sourceAssetId, sourceNodeId, feature }: AnalyzedPicture,
  auditTarget?: string,
): Promise<LooseRecord> {
  // Captured before the first wait. The account can change while the picture is shrunk or the
  // server works, and the answer is then discarded below.
  const account = captureAccountScope();
  const scene = normalizeAnalysisScene(wanted) ?? 'detail-edit';
  const isExterior = scene === 'exterior';
  const { base64, mime } = await shrink(picture, isExterior ? SIDES.exterior : SIDES.other);
  const request: SceneAnalysisRequest = {
    expectedUserId: account.userId ?? '',
    feature,
    sourceAssetId,
    sourceNodeId,
    scene,
    base64,
    mime,
    ...(auditTarget && { auditTarget }),
    opts: isExterior ? ANALYSIS_OPTIONS.analyzeExterior : ANALYSIS_OPTIONS.analyzeInterior,
    includeMetadata: true,
  };
  const answer = recordOf(await invokeMain('gemini:analyze', request));
  if (!isAccountScopeCurrent(account)) throw codedError(ACCOUNT_CHANGED);
  return unwrapAnalysisAnswer(answer);
}

function unwrapAnalysisAnswer(answer: LooseRecord): LooseRecord {
  // A failure arrives as an ordinary answer with this flag. Turning it into an error lets callers
  // treat it like any other and `isDailyLimit` read its code.
  if (answer.__geminiAnalysisError !== true) return answer;
  const { code, message } = recordOf(answer.error);
  throw codedError(textOf(code) || 'analysis_failed', { message: textOf(message) || 'Analysis failed.' });
}

async function shrink(picture: Blob, longSide: number): Promise<{ base64: string; mime: string }> {
  const bitmap = await createImageBitmap(picture);
  // Limited to 1, so small pictures are never enlarged. For 4000 x 3000 pixels and a side of 1536,
  // the scale is 0.384 and the result 1536 x 1152.
  const scale = Math.min(1, longSide / Math.max(bitmap.width, bitmap.height));
  const surface = new OffscreenCanvas(Math.round(bitmap.width * scale), Math.round(bitmap.height * scale));
  const pen = surface.getContext('2d');
  if (!pen) throw codedError('canvas_unavailable');
  pen.imageSmoothingQuality = 'high';
  pen.drawImage(bitmap, 0, 0, surface.width, surface.height);
  // Frees the pixels at once instead of leaving them to garbage collection. This must come after
  // drawing, because a closed bitmap can't be drawn.
  bitmap.close();
  const file = await surface.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
  return { base64: new Uint8Array(await file.arrayBuffer()).toBase64(), mime: file.type };
}
