/** The middle of a tool page: shows the source, a running job, or a result beside its source. */
import { CircleAlert, CircleHelp, ImageUp, RotateCw, SlidersHorizontal, X } from 'lucide-react';
import { Fragment, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import { textOf } from '../../../locales/index.ts';
import { Button, IconButton, Message, Progress, Skeleton } from '../../../ui/index.ts';
import { canRetry, failureText, jobFailureText } from '../../run/failures.ts';
import { cancelJob, resubmit } from '../../run/runs.ts';
import { useRunState } from '../../run/useRunState.ts';
import { SourceDrop } from '../source/SourceDrop.tsx';
import { SourcePicker } from '../source/SourcePicker.tsx';
import { assetsOfBoard } from '../source/sourceAssets.ts';
import { SOURCE_FAILURES, type SourcePicture } from '../source/sourcePicture.ts';
import { useSourceFile } from '../source/useSourceFile.ts';
import { CompareView, comparedPicture } from '../viewer/CompareView.tsx';
import { PictureViewer } from '../viewer/PictureViewer.tsx';
import { usePicture } from '../viewer/usePicture.ts';
import { editShownEntry } from './openTool.ts';
import { ResultActions } from './ResultActions.tsx';
import { type ToolResult, useResultPicture, useShownResult } from './shownResult.ts';
import type { ToolPageProps } from './ToolPage.tsx';
import styles from './ToolStage.module.css';
import { hideRun, isPictureOpen, replacePicture, type ShownResult } from './toolState.ts';
import type { ToolSession } from './useTool.ts';

interface ToolStageProps extends Pick<ToolPageProps, 'stage' | 'empty' | 'result'> {
  session: ToolSession;
  /** Undefined while no result can be added to the chosen board. */
  onAgain: (() => void) | undefined;
}

export function ToolStage({ session, stage, empty, result, onAgain }: ToolStageProps) {
  const { shown, source, boardId } = session;
  const made = useShownResult(session);
  const show = result ?? ((shownResult: ToolResult) => <Result {...shownResult} session={session} />);
  if (made && shown?.kind === 'entry') {
    return (
      <div className={styles.entry} key={shown.entry.id}>
        {show(made)}
        <EntryActions session={session} entry={shown.entry} />
      </div>
    );
  }
  if (made) return <Fragment key={made.jobId ?? made.assetId}>{show(made)}</Fragment>;
  if (shown?.kind === 'run') return <Run key={shown.jobId} run={shown} session={session} onAgain={onAgain} />;
  if (stage && source) return <ChangeableSource session={session}>{stage}</ChangeableSource>;
  if (source) return <Source session={session} source={source} />;
  return empty ?? <SourceDrop boardId={boardId} onPick={(picked) => replaceSource(session, picked)} />;
}

/** Storing a large file takes a while. The user may have opened another picture in the meantime, which is kept. */
function replaceSource({ tool, source }: ToolSession, picked: SourcePicture | null): void {
  if (isPictureOpen(tool.id, source)) replacePicture(tool.id, picked);
}

/** Looking at an older result doesn't change the settings of the page. The user can take over those of the result. */
function EntryActions({ session, entry }: { session: ToolSession; entry: HistoryEntry }) {
  const { t } = useTranslation('aiTools');
  const { tool, change } = session;
  return (
    <div className={styles.entryActions}>
      <Button size="sm" onClick={() => change({ shown: null })}>
        {t('result.back')}
      </Button>
      <Button icon={SlidersHorizontal} size="sm" onClick={() => void editShownEntry(tool, entry)}>
        {t('result.settings')}
      </Button>
    </div>
  );
}

function Source({ session, source }: { session: ToolSession; source: SourcePicture }) {
  const { t } = useTranslation('aiTools');
  const { picture } = session;
  if (!picture) return <Skeleton width="100%" height="100%" />;
  return (
    <ChangeableSource session={session}>
      {picture === 'missing' ? (
        <Message icon={CircleAlert} title={t('source.missing')} />
      ) : (
        <PictureViewer
          key={source.assetId}
          size={{ width: picture.naturalWidth, height: picture.naturalHeight }}
          label={source.name}
        >
          <img src={picture.src} alt={source.name} draggable={false} />
        </PictureViewer>
      )}
    </ChangeableSource>
  );
}

/** Lets the user replace the source by dropping or choosing another picture. */
function ChangeableSource({ session, children }: { session: ToolSession; children: ReactNode }) {
  const { t } = useTranslation('aiTools');
  const [isPicking, setPicking] = useState(false);
  const pick = (source: SourcePicture | null) => replaceSource(session, source);
  const file = useSourceFile(pick, session.whileStarting);
  return (
    <div className={styles.source} {...file.handlers}>
      {children}
      <div className={styles.corner}>
        <Button icon={ImageUp} size="sm" busy={file.isSaving} onClick={() => setPicking(true)}>
          {t('source.change')}
        </Button>
        <IconButton icon={X} size="sm" label={t('source.remove')} onClick={() => pick(null)} />
      </div>
      {file.failure && (
        <p className={styles.failure} role="alert">
          {textOf(SOURCE_FAILURES[file.failure])}
          <IconButton icon={X} size="sm" label={t('result.cancel')} onClick={file.dismissFailure} />
        </p>
      )}
      {isPicking && <SourcePicker boardId={session.boardId} onPick={pick} onClose={() => setPicking(false)} />}
    </div>
  );
}

interface RunProps {
  session: ToolSession;
  run: Extract<ShownResult, { kind: 'run' }>;
  onAgain: ToolStageProps['onAgain'];
}

function Run({ session, run, onAgain }: RunProps) {
  const { t } = useTranslation(['aiTools', 'activity']);
  const state = useRunState(run.jobId);
  const { picture, source, tool } = session;
  const back = () => session.change({ shown: null });
  const runAgain = () => {
    session.change({ shown: { ...run, isRepeated: true } });
    onAgain?.();
  };
  if (!state || state.kind === 'failed' || state.kind === 'unconfirmed') {
    const isFailed = state?.kind !== 'unconfirmed';
    return (
      <Message
        role="alert"
        icon={isFailed ? CircleAlert : CircleHelp}
        title={t(isFailed ? 'activity:failed' : 'activity:unconfirmed')}
        detail={
          isFailed
            ? jobFailureText(state?.reason ?? '')
            : failureText(state?.reason ?? '', 'activity:unconfirmedDetail')
        }
      >
        {(!isFailed || (onAgain && canRetry(state?.reason ?? ''))) && (
          <Button
            icon={RotateCw}
            variant="primary"
            busy={session.isStarting}
            onClick={isFailed ? runAgain : () => void resubmit(run.jobId, session.board.session, session.assets)}
          >
            {t('result.again')}
          </Button>
        )}
        <Button onClick={back}>{t('result.settings')}</Button>
      </Message>
    );
  }
  async function cancel(): Promise<void> {
    if (await cancelJob(run.jobId)) hideRun(tool.id, run.jobId);
  }
  return (
    <div className={styles.running}>
      {source && picture instanceof HTMLImageElement && <img src={picture.src} alt="" draggable={false} />}
      <div className={styles.progress} role="status">
        <Progress
          label={state.kind === 'running' ? textOf(state.text) : textOf(tool.label)}
          percent={state.kind === 'running' ? state.percent : null}
          {...(state.kind === 'running' && state.canCancel && { onCancel: () => void cancel() })}
        />
      </div>
    </div>
  );
}

function Result({ session, ...result }: ToolResult & { session: ToolSession }) {
  const { t } = useTranslation(['aiTools', 'tools']);
  const { source, boardId } = result;
  const picture = useResultPicture(session, result);
  const assets = assetsOfBoard(boardId);
  const after = usePicture(assets, picture?.assetId ?? null);
  const before = usePicture(assetsOfBoard(source?.boardId), source?.assetId ?? null);
  if (after === 'missing' || picture?.assetId === '') return <Message icon={CircleAlert} title={t('result.gone')} />;
  if (!picture || !after || (source && !before)) return <Skeleton width="100%" height="100%" />;
  return (
    <div className={styles.source}>
      <CompareView
        before={before instanceof HTMLImageElement ? comparedPicture(before) : null}
        after={comparedPicture(after)}
        tool={session.tool}
      />
      <ResultActions session={session} picture={picture} assets={assets} />
    </div>
  );
}
