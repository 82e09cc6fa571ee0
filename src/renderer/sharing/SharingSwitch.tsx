/*
 * Draws one of three boxes: the progress of a running change, an alert with cancel and retry after
 * a failure, or the switch itself. It holds no state, so the parent supplies isShared and work and
 * carries out the changes through onChange and onGiveUp. The first two cases return early, which
 * is why the switch cannot be used again until the change is over or given up.
 */
import { LockKeyhole, TriangleAlert, UsersRound } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { commonFailureTextOr } from '../platform/errors/commonFailures.ts';
import { SHARING_STEPS, type SharingWork } from '../project/access/boardSharing.ts';
import { isFull } from '../project/live/liveState.ts';
import { Button, Progress, Switch } from '../ui/index.ts';
import styles from './SharingSwitch.module.css';

export interface SharingSwitchProps {
  isShared: boolean;
  /**
   * Undefined leads to the plain switch, as does any status other than working or failed.
   */
  work: SharingWork | undefined;
  onChange: (isShared: boolean) => void;
  /** Cancels after a failure and restores the previous state. */
  onGiveUp: () => void;
}

/** Shows whether the project is shared and changes that. Shows the progress while it is changing. */
export function SharingSwitch({ isShared, work, onChange, onGiveUp }: SharingSwitchProps) {
  const { t } = useTranslation(['share', 'common']);
  if (work?.status === 'working') {
    // The bar stands in the middle of the current step. With 4 steps, the second gives (2 - 0.5) /
    // 4 = 37.5 percent, so a listed step shows neither 0 nor 100.
    const number = SHARING_STEPS.indexOf(work.step) + 1;
    const count = SHARING_STEPS.length;
    return (
      <div className={styles.box} role="status">
        <Progress
          label={t(`steps.${work.wish}.${work.step}`)}
          percent={((number - 0.5) / count) * 100}
          detail={t('step', { number, count })}
        />
      </div>
    );
  }
  // The wish of the failed change, not isShared, selects the text and the retry: after a failed
  // attempt to share, retry calls onChange(true).
  if (work?.status === 'failed') {
    return (
      <div className={styles.box} role="alert">
        <TriangleAlert size={18} strokeWidth={1.6} aria-hidden className={styles.warning} />
        <p className={styles.text}>
          <strong>{t(`failed.${work.wish}`)}</strong>
          {commonFailureTextOr(work.code, t(explanationOf(work.code)))}
        </p>
        <Button size="sm" variant="quiet" onClick={onGiveUp}>
          {t('common:actions.cancel')}
        </Button>
        <Button size="sm" onClick={() => onChange(work.wish === 'shared')}>
          {t('common:actions.retry')}
        </Button>
      </div>
    );
  }
  const Icon = isShared ? UsersRound : LockKeyhole;
  const mode = isShared ? 'shared' : 'private';
  return (
    <div className={styles.box}>
      <Icon size={18} strokeWidth={1.6} aria-hidden className={styles.icon} />
      <p className={styles.text}>
        <strong>{t(`mode.${mode}`)}</strong>
        {t(`mode.${mode}Detail`)}
      </p>
      <Switch
        aria-label={t('mode.label')}
        checked={isShared}
        onChange={(event) => onChange(event.currentTarget.checked)}
      />
    </div>
  );
}

/**
 * Returns a translation key for the fallback text. 'document_not_ready', for example, gives
 * 'failed.busy', and an unknown code gives 'failed.detail'. NOT_READY may be declared below
 * because this runs only during rendering, when the module has been evaluated.
 */
function explanationOf(code: string) {
  if (isFull(code)) return 'failed.tooLarge';
  if (code === 'board_share_mode_unsupported') return 'common:changeFailures.updateNeeded';
  return NOT_READY.includes(code) ? 'failed.busy' : 'failed.detail';
}

/** The server is still preparing the board. Retrying later will succeed. */
const NOT_READY: readonly string[] = [
  'asset_references_not_ready',
  'document_not_ready',
  'migration_in_progress',
  'solo_sync_pending',
];
