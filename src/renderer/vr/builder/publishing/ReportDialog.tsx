/*
 * Manages the access code of the statistics of one page: it turns the report on with a code,
 * replaces the code, resets the statistics or turns the report off. The typed code and the last
 * code known to be saved are separate states, and comparing them decides which buttons can be
 * used. All changes go through one helper that sets the busy state and turns errors into toasts.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { VrPublishedPage } from '../../../../shared/channels/vrBuilder.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { addToast, Button, confirm, Dialog, Form, TextField } from '../../../ui/index.ts';
import styles from './Publishing.module.css';
import { copyLink, publishAnswerOf, publishFailureText } from './publishCalls.ts';

/**
 * Exactly six digits. The submit button and the submit handler both check this, so an incomplete
 * code isn't sent.
 */
const CODE = /^\d{6}$/;

/** Shows the visitor statistics of a page and their access code. */
export function ReportDialog({ page, onClose }: { page: VrPublishedPage; onClose: () => void }) {
  const { t } = useTranslation('vrPublishing');
  const { slug, reportUrl, organizationId = null } = page;
  // The code known to be in use. Null means that the report is off, or that its code hasn't been
  // read yet or couldn't be read.
  const [saved, setSaved] = useState<string | null>(null);
  // A page without a report starts with a random proposal that the user can accept or change. With
  // a report the field stays empty until the stored code arrives.
  const [code, setCode] = useState(page.reportEnabled ? '' : newCode);
  const [isBusy, setBusy] = useState(false);
  // The page passed in does not change when a code is saved, so a saved code counts as well.
  const isOn = page.reportEnabled || saved !== null;

  useEffect(() => {
    if (!page.reportEnabled) return;
    // If the code can't be read, the user can still replace it.
    void invokeMain('vr-builder:publish-v2-report-access-code', { slug, organizationId })
      .then(publishAnswerOf)
      .then(
        ({ accessCode }) => {
          // The user may already have typed or saved another code.
          setSaved((newer) => newer ?? accessCode);
          // Fills only an empty field: a typed "22" stays, even though the stored code is now
          // known.
          setCode((typed) => typed || accessCode);
        },
        () => undefined,
      );
  }, [page.reportEnabled, slug, organizationId]);

  // Runs one change and shows its outcome. With null for `done` a success shows no toast.
  const run = async (work: () => Promise<unknown>, done: string | null) => {
    setBusy(true);
    try {
      await work();
      if (done) addToast({ type: 'success', message: done });
    } catch (error) {
      addToast({ type: 'error', title: t('pages.changeFailed'), message: publishFailureText(messageOf(error)) });
    } finally {
      // Also runs after a failure, so the user can try again.
      setBusy(false);
    }
  };
  const save = () =>
    run(async () => {
      const request = { slug, organizationId, password: code };
      publishAnswerOf(await invokeMain('vr-builder:publish-v2-report-password', request));
      // Reached only if the request succeeded. The save button is then disabled until the code
      // differs, and the statistics can be reset.
      setSaved(code);
    }, t('report.saved'));
  const reset = async () => {
    const question = {
      title: t('report.resetTitle'),
      message: t('report.resetDetail'),
      confirmLabel: t('report.reset'),
    };
    if (!(await confirm({ ...question, danger: true }))) return;
    await run(async () => {
      // Sends the saved code and not the content of the field, which may hold a change that isn't
      // saved. The button is disabled while no saved code is known.
      const request = { slug, organizationId, password: saved ?? '' };
      publishAnswerOf(await invokeMain('vr-builder:publish-v2-report-stats-reset', request));
    }, t('report.resetDone'));
  };
  const turnOff = async () => {
    const question = {
      title: t('report.turnOffTitle'),
      message: t('report.turnOffDetail'),
      confirmLabel: t('report.turnOff'),
    };
    if (!(await confirm({ ...question, danger: true }))) return;
    await run(async () => {
      publishAnswerOf(await invokeMain('vr-builder:publish-v2-report-disable', { slug, organizationId }));
      // Closes only after success. If the request fails, the dialog stays open and shows the
      // error.
      onClose();
    }, null);
  };

  return (
    <Dialog open title={t('report.title', { name: page.title || slug })} onClose={onClose} width={460}>
      <div className={styles.body}>
        <Form onSubmit={() => void (CODE.test(code) && save())}>
          <p className={styles.hint}>{t('report.detail')}</p>
          <TextField
            label={t('report.code')}
            hint={t('report.codeHint')}
            value={code}
            inputMode="numeric"
            autoComplete="off"
            onChange={(value) => setCode(value.replace(/\D/g, '').slice(0, 6))}
          />
          <Button
            type="submit"
            variant={isOn ? 'secondary' : 'primary'}
            busy={isBusy}
            disabled={!CODE.test(code) || code === saved}
          >
            {t(isOn ? 'report.save' : 'report.turnOn')}
          </Button>
          {isOn && (
            <div className={styles.foot}>
              <Button variant="quiet" onClick={() => void copyLink(reportUrl)}>
                {t('report.copy')}
              </Button>
              <Button variant="quiet" disabled={saved === null} onClick={() => void reset()}>
                {t('report.reset')}
              </Button>
              <Button variant="quiet" onClick={() => void turnOff()}>
                {t('report.turnOff')}
              </Button>
            </div>
          )}
        </Form>
      </div>
    </Dialog>
  );
}

/**
 * Proposes a random code that fits `CODE`.
 */
function newCode(): string {
  const [number = 0] = crypto.getRandomValues(new Uint32Array(1));
  // The remainder lies between 0 and 999999, and the padding keeps six digits: 1000042 gives 42
  // and then "000042".
  return String(number % 1_000_000).padStart(6, '0');
}
