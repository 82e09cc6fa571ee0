import { useMemo, useState } from 'react';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { textOf } from '../../locales/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { addToast } from '../../ui/index.ts';
import { readLargePicture } from '../kit/mask/largePicture.ts';
import { keepBoardOpen } from '../kit/page/useResultBoard.ts';
import type { SourcePicture } from '../kit/source/sourcePicture.ts';
import { failureText } from '../run/failures.ts';
import type { AnalysisItem, AnalysisSnapshot } from './analysis/analysisItems.ts';
import { knownAnalysis, recordAnalysis, saveAnalysis } from './analysis/nodeAnalysis.ts';
import { type AnalysisStep, analyzeScene, isDailyLimit } from './analysis/sceneAnalysis.ts';
import { findSourceNode, isRotatedSince } from './startRegionEdit.ts';

export interface Analysis {
  items: readonly AnalysisItem[];
  sceneType: string | null;
  /** The current step of the analysis. Null if none is running. */
  step: AnalysisStep | null;
  canStart: boolean;
  start: () => void;
}

const TOAST_MS = 5_000;

const NOTHING: AnalysisSnapshot = { sceneType: null, originalCount: 0, items: [] };

/** Returns the analysis of the source, and a function that starts a new one. */
export function useAnalysis(session: BoardSession | null, source: SourcePicture | null): Analysis {
  const [found, setFound] = useState<{ assetId: string; analysis: AnalysisSnapshot } | null>(null);
  /**
   * The current steps, by picture. The next picture can be analyzed while the analysis of the previous one is still
   * running.
   */
  const [steps, setSteps] = useState<Readonly<Record<string, AnalysisStep | null>>>({});
  const step = (source && steps[source.assetId]) ?? null;
  const known = useMemo(() => {
    const node = session && source && findSourceNode(session, source);
    return node && !isRotatedSince(node, source) ? knownAnalysis(session.board, node) : null;
  }, [session, source]);
  const own = found && found.assetId === source?.assetId ? found.analysis : null;
  const { items, sceneType } = own ?? known ?? NOTHING;

  async function run(analyzed: SourcePicture, open: BoardSession): Promise<void> {
    const { assetId, nodeId } = analyzed;
    const recorded = { boardId: open.boardId, sourceAssetId: assetId, sourceNodeId: nodeId };
    const showStep = (next: AnalysisStep | null) => setSteps((before) => ({ ...before, [assetId]: next }));
    showStep('scene');
    try {
      const picture = await readLargePicture(open.assets, assetId);
      const analysis = await analyzeScene({ picture, feature: 'detail_edit_analysis', ...recorded }, showStep);
      const node = findSourceNode(open, analyzed);
      if (node && !open.viewOnly && !isRotatedSince(node, analyzed)) saveAnalysis(open.board, node, analysis);
      setFound({ assetId, analysis });
      if (analysis.items.length === 0) addToast({ type: 'warning', message: textOf('regions:nothingFound') });
      void recordAnalysis(recorded, analysis);
    } catch (error) {
      reportFailure(error, recorded);
    }
    showStep(null);
  }

  return {
    items,
    sceneType,
    step,
    canStart: session !== null && source !== null,
    start: () => {
      if (session && source && !step) void keepBoardOpen(session.boardId, () => run(source, session));
    },
  };
}

function reportFailure(error: unknown, recorded: Parameters<typeof recordAnalysis>[0]): void {
  const code = codeOf(error) ?? '';
  console.warn('[Analyze] failed:', code || messageOf(error));
  if (isDailyLimit(error)) {
    addToast({ type: 'warning', title: textOf('regions:analysisLimit'), duration: TOAST_MS });
    return;
  }
  addToast({ type: 'error', title: textOf('regions:analysisFailed'), message: failureText(code), duration: TOAST_MS });
  // The account has changed, and the failure must not appear in the history of the new one.
  if (code !== 'paid_ai_account_changed') void recordAnalysis(recorded, { error: messageOf(error) });
}
