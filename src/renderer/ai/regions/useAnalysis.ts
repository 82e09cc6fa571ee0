import { useMemo } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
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

interface OwnAnalysis {
  step: AnalysisStep | null;
  found: AnalysisSnapshot | null;
}

const NOT_STARTED: OwnAnalysis = { step: null, found: null };
/**
 * The analyses of this window, by picture. An analysis takes many seconds, and the number per day is limited. If it were
 * forgotten when the user leaves the page or deselects the picture, they would start another one.
 */
const analyses = createStore<Readonly<Record<string, OwnAnalysis>>>(() => ({}));

const noteAnalysis = (assetId: string, changes: Partial<OwnAnalysis>) =>
  analyses.setState(({ [assetId]: before = NOT_STARTED }) => ({ [assetId]: { ...before, ...changes } }));

/** Returns the analysis of the source, and a function that starts a new one. */
export function useAnalysis(session: BoardSession | null, source: SourcePicture | null): Analysis {
  const { step, found } = useStore(analyses, (all) => all[source?.assetId ?? '']) ?? NOT_STARTED;
  const known = useMemo(() => {
    const node = session && source && findSourceNode(session, source);
    return node && !isRotatedSince(node, source) ? knownAnalysis(session.board, node) : null;
  }, [session, source]);
  const { items, sceneType } = found ?? known ?? NOTHING;

  async function run(analyzed: SourcePicture, open: BoardSession): Promise<void> {
    const { assetId, nodeId } = analyzed;
    const recorded = { boardId: open.boardId, sourceAssetId: assetId, sourceNodeId: nodeId };
    const showStep = (next: AnalysisStep | null) => noteAnalysis(assetId, { step: next });
    showStep('scene');
    try {
      const picture = await readLargePicture(open.assets, assetId);
      const analysis = await analyzeScene({ picture, feature: 'detail_edit_analysis', ...recorded }, showStep);
      const node = findSourceNode(open, analyzed);
      if (node && !open.viewOnly && !isRotatedSince(node, analyzed)) saveAnalysis(open.board, node, analysis);
      noteAnalysis(assetId, { found: analysis });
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
