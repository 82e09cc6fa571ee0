/** The placeholder on the board for a result that is being generated. It shows the progress. */
import { CircleAlert, CircleHelp, type LucideIcon, RotateCw, TextCursorInput, Trash2, X } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardNode } from '../../../shared/board/model.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { textOf } from '../../locales/index.ts';
import { canRetry, failureText, jobFailureText } from '../run/failures.ts';
import { cancelRun, type RunPlace, retrySubmit, runAgain } from '../run/runs.ts';
import { useCanGenerateOn } from '../run/teamScope.ts';
import { useWaitingView } from '../run/useWaitingView.ts';
import type { Waiting } from '../run/waitingNode.ts';
import { aiToolOf } from '../tools/registry.ts';
import { reusePromptInDock } from './generateDock.ts';
import styles from './WaitingPicture.module.css';

interface WaitingPictureProps {
  node: BoardNode;
  waiting: Waiting;
  /** The board that contains the placeholder. */
  place: RunPlace;
}

export function WaitingPicture({ node, waiting, place }: WaitingPictureProps) {
  const { t } = useTranslation(['activity', 'tools', 'common']);
  const isEditable = useStore(place.board.store, ({ editable }) => editable);
  const canGenerate = useCanGenerateOn(place.board.boardId);
  const view = useWaitingView(waiting);
  const remove = () => place.board.edit([{ type: 'nodes.remove', ids: [node.id] }]);
  const reword = () => {
    reusePromptInDock(waiting.generation.settings, place.board.boardId);
    remove();
  };
  const tool = aiToolOf(waiting.generation.tool);
  const isOfTeam = namesTeamBoard(place.board.boardId);
  // The server doesn't tell guests of a team about the jobs that they started as members.
  const isOfGuest = view.kind === 'unconfirmed' && isOfTeam && !canGenerate;

  if (view.kind === 'lateOthers' || view.kind === 'unsentOthers' || isOfGuest) {
    // The person may have left the team, but all members can open the result.
    const othersDetail = isOfTeam && canGenerate ? 'lateTeamDetail' : 'lateDetail';
    return (
      <Card assets={place.assets} assetId={waiting.generation.source?.assetId} state="unconfirmed">
        {view.kind === 'unsentOthers' ? (
          <Notice icon={CircleHelp} title={t('unconfirmed')} detail={t('unsentDetail')} />
        ) : (
          <Notice icon={CircleHelp} title={t('late')} detail={t(isOfGuest ? 'lateGuestDetail' : othersDetail)} />
        )}
        {isEditable && (
          <div className={styles.actions}>
            <CardButton icon={Trash2} label={t('remove')} onClick={remove} />
          </div>
        )}
      </Card>
    );
  }
  if (view.kind === 'failed' || view.kind === 'unconfirmed') {
    const isFailed = view.kind === 'failed';
    return (
      <Card assets={place.assets} assetId={waiting.generation.source?.assetId} state={view.kind}>
        <Notice
          icon={isFailed ? CircleAlert : CircleHelp}
          title={t(isFailed ? 'failed' : 'unconfirmed')}
          detail={
            view.kind === 'failed'
              ? jobFailureText(view.reason)
              : failureText(view.reason ?? '', 'activity:unconfirmedDetail')
          }
        />
        {isEditable && (
          <div className={styles.actions}>
            {canGenerate && (!isFailed || canRetry(view.reason ?? '')) && (
              <CardButton
                icon={RotateCw}
                label={t('common:actions.retry')}
                onClick={() => void (isFailed ? runAgain(place, node.id) : retrySubmit(place, node.id))}
              />
            )}
            {canGenerate && isFailed && waiting.generation.tool === 'create' && (
              <CardButton icon={TextCursorInput} label={t('reword')} onClick={reword} />
            )}
            <CardButton icon={Trash2} label={t('remove')} onClick={remove} />
          </div>
        )}
      </Card>
    );
  }
  const { prompt } = waiting.generation.settings;
  const percent = view.kind === 'running' ? view.percent : null;
  return (
    <Card assets={place.assets} assetId={waiting.generation.source?.assetId} state="running">
      {view.kind === 'running' && view.canCancel && isEditable && (
        <button
          type="button"
          className={`nodrag nopan ${styles.cancel}`}
          data-own-pointer
          aria-label={t('common:actions.cancel')}
          title={t('common:actions.cancel')}
          onPointerDown={(event) => event.stopPropagation()}
          onClick={() => void cancelRun(place, node.id)}
        >
          <X size={16} strokeWidth={1.8} aria-hidden />
        </button>
      )}
      {typeof prompt === 'string' && <p className={styles.prompt}>{prompt}</p>}
      <div className={styles.progress} role="status">
        <span className={styles.tool}>{tool && textOf(tool.label)}</span>
        <span className={styles.line}>
          <span className={styles.text}>{view.kind === 'others' ? t('others') : textOf(view.text)}</span>
          {percent !== null && <span className={styles.percent}>{Math.round(percent)}%</span>}
        </span>
        <span className={styles.track}>
          <span data-unknown={percent === null || undefined} style={{ width: `${percent ?? 30}%` }} />
        </span>
      </div>
    </Card>
  );
}

interface CardProps {
  assets: BoardAssets;
  assetId?: string | undefined;
  state: string;
  children: ReactNode;
}

/** Shows a faint version of the source picture in the background. */
function Card({ assets, assetId, state, children }: CardProps) {
  const [source, setSource] = useState<string | null>(null);
  useEffect(() => {
    let isCurrent = true;
    if (assetId) {
      // Errors are ignored, because the placeholder also works without a background.
      assets.loadAsset(assetId, 512).then(
        (address) => isCurrent && setSource(address),
        () => {},
      );
    }
    return () => {
      isCurrent = false;
    };
  }, [assets, assetId]);
  return (
    <div className={styles.card} data-state={state}>
      {source && <img className={styles.source} src={source} alt="" draggable={false} />}
      {children}
    </div>
  );
}

function Notice({ icon: Icon, title, detail }: { icon: LucideIcon; title: string; detail: string }) {
  return (
    <div className={styles.notice} role="status">
      <Icon size={20} strokeWidth={1.6} aria-hidden />
      <strong>{title}</strong>
      <span>{detail}</span>
    </div>
  );
}

function CardButton({ icon: Icon, label, onClick }: { icon: LucideIcon; label: string; onClick: () => void }) {
  return (
    <button
      type="button"
      className={`nodrag nopan ${styles.button}`}
      data-own-pointer
      onPointerDown={(event) => event.stopPropagation()}
      onClick={onClick}
    >
      <Icon size={14} strokeWidth={1.8} aria-hidden />
      {label}
    </button>
  );
}
