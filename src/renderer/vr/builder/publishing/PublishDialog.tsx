import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { commonFailureTextOr } from '../../../platform/errors/commonFailures.ts';
import { openExternalLink } from '../../../platform/openExternalLink.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { Button, Dialog, ListState, Message, Progress } from '../../../ui/index.ts';
import { teams } from '../teams.ts';
import { PublishForm } from './PublishForm.tsx';
import styles from './Publishing.module.css';
import { cancelPublication, dismissPublication, publication, watchPublication } from './publication.ts';
import { copyLink, isKnownFailure, publishAnswerOf, publishFailureText } from './publishCalls.ts';
import { Recovery } from './Recovery.tsx';

export function PublishDialog({
  project,
  onClose,
  onManage,
}: {
  project: VrProject;
  onClose: () => void;
  onManage: () => void;
}) {
  const { t } = useTranslation(['vrPublishing', 'common']);
  const state = useStore(publication);
  const organizationId = project.teamSource?.organizationId ?? null;
  const [loaded, reload] = useLoaded(async () => {
    const [capability, { pending, isRecovering }, { items, publicOrigin }, { organizations }] = await Promise.all([
      invokeMain('vr-builder:publish-v2-capability').then(publishAnswerOf),
      invokeMain('vr-builder:publish-v2-pending').then(publishAnswerOf),
      invokeMain('vr-builder:publish-v2-list', { organizationId }).then(publishAnswerOf),
      teams.read(),
    ]);
    if (!capability.createEnabled) throw codedError('vr_publish_disabled');
    return { isInterrupted: pending, isRecovering, pages: items, publicOrigin, teams: organizations };
  });
  useEffect(() => {
    watchPublication(project.id);
    return () => watchPublication(null);
  }, [project.id]);
  const close = () => {
    dismissPublication();
    onClose();
  };

  if (state.status === 'running') {
    const { stage, percent, files, isCanceling, canCancel } = state;
    // Another tour can only be canceled in its own dialog. Here, users would expect to cancel the publication of this one.
    const isOwn = state.projectId === project.id;
    return (
      <Dialog
        open
        title={t('title')}
        onClose={close}
        actions={<Button onClick={close}>{t('common:actions.close')}</Button>}
      >
        <Progress
          label={isCanceling ? t('canceling') : t(`stages.${stage}`)}
          percent={percent}
          {...(files && { detail: t('files', files) })}
          {...(isOwn && canCancel && !isCanceling && { onCancel: cancelPublication })}
        />
        <p>{t(isOwn ? 'background' : 'otherTour')}</p>
      </Dialog>
    );
  }
  if (state.status === 'done') {
    return (
      <Dialog
        open
        title={t(state.isUpdate ? 'updated' : 'done')}
        onClose={close}
        actions={
          <>
            <Button onClick={() => void copyLink(state.url)}>{t('copyLink')}</Button>
            <Button variant="primary" onClick={() => void openExternalLink(state.url)}>
              {t('open')}
            </Button>
          </>
        }
      >
        <p style={{ userSelect: 'text', overflowWrap: 'anywhere' }}>{state.url}</p>
        <p>{t(state.isPaused ? 'pausedDetail' : state.isUpdate ? 'updatedDetail' : 'doneDetail')}</p>
      </Dialog>
    );
  }
  if (state.status === 'failed') {
    const goOn = () => {
      dismissPublication();
      void reload();
    };
    return (
      <Dialog
        open
        title={t('failures.title')}
        onClose={close}
        actions={
          <Button variant="primary" onClick={goOn}>
            {t('retry')}
          </Button>
        }
      >
        <p role="alert">{publishFailureText(state.code)}</p>
      </Dialog>
    );
  }
  const isKnown = loaded.status === 'failed' && isKnownFailure(loaded.error);
  const error = loaded.status === 'failed' && loaded.error;
  const failure = isKnown ? publishFailureText(loaded.error) : commonFailureTextOr(error, t('loadFailed'));
  return (
    <Dialog open title={t('title')} onClose={close} width={480}>
      <div className={styles.body}>
        <ListState status={loaded.status} failure={failure} onRetry={() => void reload()} isEmpty={false} empty={null}>
          {loaded.status === 'ready' &&
            (loaded.value.isInterrupted ? (
              <Recovery isRunning={loaded.value.isRecovering} onDone={() => void reload()} onLater={close} />
            ) : Object.keys(project.scenes).length === 0 ? (
              <Message title={t('empty')} />
            ) : (
              <PublishForm project={project} {...loaded.value} onManage={onManage} />
            ))}
        </ListState>
      </div>
    </Dialog>
  );
}
