import { Sparkles, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectId } from '../../../../shared/ids.ts';
import { useIsStarting } from '../../../ai/kit/page/toolState.ts';
import { assetsOfBoard } from '../../../ai/kit/source/sourceAssets.ts';
import { jobFailureText } from '../../../ai/run/failures.ts';
import { cancelJob, resubmit } from '../../../ai/run/runs.ts';
import { useRunState } from '../../../ai/run/useRunState.ts';
import { textOf } from '../../../locales/index.ts';
import { Button, IconButton } from '../../../ui/index.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../../page/editorContext.ts';
import { LAYER_INDENT } from '../../panels/layerIndent.ts';
import { type AiToolId, startKeyOf } from '../aiPanelState.ts';
import { documentRuns } from '../documentRuns.ts';
import { hasResult, type SentRunRecord } from '../sentRuns.ts';
import styles from './AiPanel.module.css';

interface WaitingRowsProps {
  boardId: ProjectId | null;
  depth: number;
  /** The layer above which the results will be placed, or null for results that go on top of all layers. */
  sourceId: string | null;
  /** The layers that have a row in the list. */
  shownIds: ReadonlySet<string>;
}

/** Shows running AI jobs in the layer list, at the place where their results will appear. */
export function AiRunWaitingRows({ boardId, depth, sourceId, shownIds }: WaitingRowsProps) {
  const { docId } = useImageEditor().editor.doc();
  const runs = useStore(documentRuns, (state) => state.get(docId));
  const placeOf = (run: SentRunRecord) => (run.sourceId && shownIds.has(run.sourceId) ? run.sourceId : null);
  return runs
    ?.filter((run) => placeOf(run) === sourceId)
    .map((run) => <AiRunWaitingRow key={run.jobId} run={run} boardId={boardId} depth={depth} />);
}

function AiRunWaitingRow({
  run,
  boardId,
  depth,
}: Pick<WaitingRowsProps, 'boardId' | 'depth'> & { run: SentRunRecord }) {
  const { t } = useTranslation(['imageEditor', 'activity']);
  const state = useRunState(run.jobId);
  // Until the job is acknowledged, the list contains both the new layer and its run.
  const isPlaced = useEditorDocument(({ doc }) => hasResult(doc, run.jobId));
  if (!state || state.kind === 'others' || isPlaced) return null;
  const isRunning = state.kind === 'running';
  const percent = isRunning && state.percent !== null ? ` ${state.percent}%` : '';
  const note = isRunning ? `${textOf(state.text)}${percent}` : t('ai.running');
  return (
    <li
      className={styles.waiting}
      style={{ marginLeft: depth * LAYER_INDENT }}
      aria-busy={isRunning || state.kind === 'done'}
      data-ai-run={run.jobId}
    >
      <span className={styles.pulse}>
        <Sparkles size={16} strokeWidth={1.6} aria-hidden />
      </span>
      <div>
        {t(`ai.names.${run.tool as AiToolId}`)}
        <small>{state.kind === 'failed' ? jobFailureText(state.reason) : note}</small>
      </div>
      {state.kind === 'unconfirmed' && (
        <Button size="sm" onClick={() => void resubmit(run.jobId, null, assetsOfBoard(boardId))}>
          {t('ai.sendAgain')}
        </Button>
      )}
      {isRunning && state.canCancel && (
        <IconButton icon={X} size="sm" label={t('ai.cancel')} onClick={() => void cancelJob(run.jobId)} />
      )}
    </li>
  );
}

/** Blocks the editor, because the document must not change while its pictures are being sent. */
export function AiLockOverlay() {
  const { t } = useTranslation('imageEditor');
  const { docId } = useImageEditor().editor.doc();
  const isStarting = useIsStarting(startKeyOf(docId));
  // The run waits for the selected object. Loading its model can take minutes, and the user must be able to cancel that.
  const isLoadingModel = useEditorUi(({ objectModel }) => objectModel !== null);
  if (!isStarting || isLoadingModel) return null;
  return (
    <div className={styles.lock} role="status" onPointerDown={(event) => event.stopPropagation()}>
      <span className={styles.pulse}>
        <Sparkles size={18} strokeWidth={1.6} aria-hidden />
      </span>
      <strong>{t('ai.sending')}</strong>
      <span>{t('ai.stayHere')}</span>
    </div>
  );
}
