import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { invokeMain, useMainEvent } from '../../../bridge/index.ts';
import { addToast, Button, Message, Progress } from '../../../ui/index.ts';
import { publishAnswerOf, publishFailureText } from './publishCalls.ts';

export async function hasInterruptedPublication(): Promise<boolean> {
  return publishAnswerOf(await invokeMain('vr-builder:publish-v2-pending')).pending;
}

/** Finishes or discards an interrupted publication. `onDone` is also called if that failed. */
export function Recovery({ onDone, onLater }: { onDone: () => void; onLater: () => void }) {
  const { t } = useTranslation('vrPublishing');
  const [percent, setPercent] = useState<number | null>(null);
  const [isDiscarding, setDiscarding] = useState(false);
  useMainEvent('vr-builder:publish-v2-progress', (progress) => setPercent(progress.percent));

  const run = async () => {
    setPercent(0);
    try {
      publishAnswerOf(await invokeMain('vr-builder:publish-v2-recover'));
      addToast({ type: 'success', message: t('recovery.done') });
    } catch (error) {
      addToast({ type: 'error', title: t('recovery.failed'), message: publishFailureText(messageOf(error)) });
    }
    setPercent(null);
    onDone();
  };
  const discard = async () => {
    setDiscarding(true);
    try {
      const { results } = publishAnswerOf(await invokeMain('vr-builder:publish-v2-recover', { discard: true }));
      const isOnline = results.length > 0;
      addToast({
        type: isOnline ? 'info' : 'success',
        message: t(isOnline ? 'recovery.tooLate' : 'recovery.discarded'),
      });
    } catch (error) {
      addToast({ type: 'error', title: t('recovery.discardFailed'), message: publishFailureText(messageOf(error)) });
    }
    setDiscarding(false);
    onDone();
  };
  if (percent !== null) return <Progress label={t('stages.recovering')} percent={percent} />;
  return (
    <Message title={t('recovery.title')} detail={t('recovery.detail')}>
      <Button onClick={onLater}>{t('recovery.later')}</Button>
      <Button busy={isDiscarding} onClick={() => void discard()}>
        {t('recovery.discard')}
      </Button>
      <Button variant="primary" disabled={isDiscarding} onClick={() => void run()}>
        {t('recovery.run')}
      </Button>
    </Message>
  );
}
