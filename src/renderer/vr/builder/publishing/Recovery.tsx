/*
 * Asks what to do with an interrupted publication and then finishes it, discards it or leaves it
 * for later. Finishing is shared by all dialogs of this window through a promise at module level,
 * so it survives the closing of a dialog, and a dialog opened later can wait for the same result.
 * Discarding belongs to the single dialog. Both ways report success or failure in a toast before
 * they call `onDone`.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { invokeMain, useMainEvent } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { addToast, Button, Message, Progress } from '../../../ui/index.ts';
import { publishAnswerOf, publishFailureText } from './publishCalls.ts';

export interface RecoveryProps {
  /** True if the publication is already being finished. The dialog then shows the progress. */
  isRunning?: boolean | undefined;
  /** Also called if finishing or discarding has failed. */
  onDone: () => void;
  onLater: () => void;
}

/**
 * The finishing that is in progress, or null. It is kept outside the component because it must
 * outlive the dialog that started it.
 */
let running: Promise<void> | null = null;

/**
 * Covers only finishing. A discard does not change the result.
 */
export const isFinishingPublication = (): boolean => running !== null;

/**
 * Uses the global `i18n` instead of the hook, because the dialog may be gone when the toast
 * appears. Errors are handled here, so those who wait for the promise need no handling of their
 * own.
 */
async function finishPublication(): Promise<void> {
  try {
    publishAnswerOf(await invokeMain('vr-builder:publish-v2-recover'));
    addToast({ type: 'success', message: i18n.t('vrPublishing:recovery.done') });
  } catch (error) {
    const message = publishFailureText(messageOf(error));
    addToast({ type: 'error', title: i18n.t('vrPublishing:recovery.failed'), message });
  } finally {
    // Cleared after a failure too, otherwise the next attempt would only wait for the old promise.
    running = null;
  }
}

/** Finishes or discards an interrupted publication. */
export function Recovery({ isRunning = false, onDone, onLater }: RecoveryProps) {
  const { t } = useTranslation('vrPublishing');
  // Null shows the question, and any number, including 0, shows the progress.
  const [percent, setPercent] = useState<number | null>(null);
  const [isDiscarding, setDiscarding] = useState(false);
  useMainEvent('vr-builder:publish-v2-progress', (progress) => setPercent(progress.percent));

  const run = async () => {
    // Switches to the progress immediately, before the first event arrives.
    setPercent(0);
    // Several dialogs may show the progress, but the user is informed about the result only once.
    running ??= finishPublication();
    await running;
    setPercent(null);
    onDone();
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once, when the dialog opens
  useEffect(() => {
    // Normally joins the promise that is already in `running`. If that has just ended, `run`
    // starts the recovery again.
    if (isRunning) void run();
  }, []);
  const discard = async () => {
    setDiscarding(true);
    try {
      const { results } = publishAnswerOf(await invokeMain('vr-builder:publish-v2-recover', { discard: true }));
      // Any result means that the publication was completed after all, so the user is told that it
      // was too late to discard it.
      const isOnline = results.length > 0;
      addToast({
        type: isOnline ? 'info' : 'success',
        message: t(isOnline ? 'recovery.tooLate' : 'recovery.discarded'),
      });
    } catch (error) {
      addToast({ type: 'error', title: t('recovery.discardFailed'), message: publishFailureText(messageOf(error)) });
    }
    // Also reached after an error, since the catch above only shows a toast.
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
