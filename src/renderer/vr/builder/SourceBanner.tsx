/*
 * Turns the state of the tour's source and the last save error into one problem, and that problem
 * into a text and the buttons that fit it. The state is refreshed by a timer, and also on changes
 * of focus while the tour is finishing. Each button runs its work through `run`, which shares one
 * busy flag and reports failures as a toast. Work that ends with another tour goes to `onOpen`,
 * and the rest goes to `tourSession`.
 */
import { CloudOff, type LucideIcon, TriangleAlert, UserRoundPen } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { useSession } from '../../platform/session/session.ts';
import { addToast, Button, confirm } from '../../ui/index.ts';
import { type SourceProblem, sourceProblemOf } from './sourceState.ts';
import { failureText } from './tour/failureText.ts';
import { type OpenTarget, OTHER_TOUR_OPENED, releaseTour } from './tour/openTour.ts';
import { answerOf, hasCloudCopy, targetOf, tourSession, useTour } from './tour/tourSession.ts';
import styles from './Workspace.module.css';

const STATUS_MS = 10_000;
const ICONS: Partial<Record<SourceProblem, LucideIcon>> = { editor: UserRoundPen, offline: CloudOff };

/** Says why a tour can't be edited or saved now, with the ways out of it. */
export function SourceBanner({ onOpen }: { onOpen: (target: OpenTarget) => Promise<void> }) {
  const { t } = useTranslation(['vrBuilder', 'common']);
  const { project, source, saveError, isFinishing } = useTour();
  const session = useSession();
  const [isBusy, setBusy] = useState(false);
  // Keep this above the early return: the state is also refreshed while the banner shows nothing,
  // and this is how a new problem can appear without any action of the user.
  useEffect(() => {
    // A failed request is harmless, because the next one follows soon.
    const timer = setInterval(() => void tourSession.refreshSource().catch(() => undefined), STATUS_MS);
    return () => clearInterval(timer);
  }, []);

  // While the tour is finishing, leaving a field anywhere in the window refreshes the state at
  // once instead of after up to 10 seconds. `focusout` is used because `blur` doesn't bubble up to
  // the window.
  useEffect(() => {
    if (!isFinishing) return;
    const refresh = () => void tourSession.refreshSource().catch(() => undefined);
    addEventListener('focusout', refresh);
    return () => removeEventListener('focusout', refresh);
  }, [isFinishing]);

  const problem = sourceProblemOf(source, saveError);
  // `readOnly` alone is not enough: a tour that is finishing is not treated as view-only, even if
  // its source is read-only.
  const canOnlyView = source.readOnly && !isFinishing;
  if (!project || !problem) return null;
  const target = targetOf(project);

  // Never rejects because of `work`, so the buttons can call it with `void`. The flag is also
  // reset after a cancelled confirmation, which counts as finished work.
  const run = async (work: () => Promise<unknown>) => {
    setBusy(true);
    try {
      await work();
    } catch (error) {
      addToast({ type: 'error', title: t('source.failed'), message: failureText(messageOf(error)) });
    } finally {
      setBusy(false);
    }
  };
  /** Copying a large tour takes a while. It must not replace the tour that the user has opened since. */
  const hasLeft = () => tourSession.store.getState().project?.id !== project.id;
  // There are two ways to copy. With unsaved edits, the session saves them as a new tour;
  // otherwise, the main process duplicates the saved one. Both wait, so both check `hasLeft`
  // before they open the copy.
  const copy = async () => {
    const title = t('source.copyName', { name: project.title });
    if (tourSession.store.getState().hasUnsaved) {
      // The main process only has the saved version. Edits that exist only in this window have to be copied from here.
      const saved = await tourSession.saveAsCopy(title);
      // The copy is kept, but not opened over the other tour. This must come before `discard`,
      // which would otherwise hit the session of the tour that is open by then.
      if (hasLeft()) return;
      // The edits are in the copy now. Discard them only after `saveAsCopy` has succeeded: if it
      // throws, this line is not reached and they stay in the session.
      tourSession.discard();
      return onOpen(saved);
    }
    const duplicate = { projectId: project.id, title };
    const answer = await invokeMain('vr-builder:duplicate-project', duplicate);
    // Another tour was opened meanwhile, so this ends quietly and not with the toast for errors.
    if (!answer.success && answer.error === OTHER_TOUR_OPENED) return;
    const { project: copied } = answerOf(answer);
    // If the user is still here, the copy is opened. If not, nobody will work on it in this
    // window, so a copy in the cloud is released again.
    if (!hasLeft()) await onOpen({ projectId: copied.id });
    else if (hasCloudCopy(copied)) await releaseTour(copied.id);
  };
  const takeCloudVersion = async () => {
    const isAgreed = await confirm({
      title: t('source.discardTitle'),
      message: t('source.discardDetail'),
      confirmLabel: t('source.discard'),
      danger: true,
    });
    if (isAgreed) await tourSession.load({ ...target, discardLocalChanges: true });
  };
  // Unlike `takeCloudVersion`, this loads nothing afterwards and only drops the edits.
  const giveUp = async () => {
    const isAgreed = await confirm({
      title: t('source.giveUpTitle'),
      message: t('source.giveUpDetail'),
      confirmLabel: t('source.giveUp'),
      danger: true,
    });
    if (isAgreed) tourSession.discard();
  };

  const Icon = ICONS[problem] ?? TriangleAlert;
  // A tour that is only offline can still be edited, so it needn't be opened again.
  const check = () => (problem === 'offline' && !canOnlyView ? tourSession.sendAgain() : onOpen(target));
  const isConflict = problem === 'conflict' || problem === 'personal-conflict';
  // The tour and the window can't be closed before these edits are saved or discarded.
  const hasRefusedEdits = saveError !== null && !isConflict;
  // Former members may keep their own unsent edits, but not copy the team's tour.
  const canCopy = problem !== 'removed' || source.dirty || saveError !== null;
  // These problems have other buttons or none: a conflict offers the cloud version, while
  // `refused` and `unsent` offer to try again. For example, `editor` gets the check, but `deleted`
  // doesn't.
  const canCheck = !isConflict && !['removed', 'deleted', 'refused', 'unsent'].includes(problem);
  const isSelf = problem === 'editor' && 'user' in session && source.editor?.userId === session.user?.id;
  const name = source.editor?.displayName ?? source.editor?.email ?? '';
  // Only the text differs in these two cases. A tour that the same user is editing elsewhere shows
  // `self`, but keeps the icon and the buttons of `editor`.
  const text = problem === 'offline' && canOnlyView ? 'offline-view' : isSelf ? 'self' : problem;
  return (
    <div className={styles.banner} role="alert" data-tone={ICONS[problem] ? undefined : 'warning'}>
      <Icon size={18} strokeWidth={1.6} aria-hidden />
      <p>
        {t(`source.problems.${text}`, { name })}
        {problem === 'refused' && saveError && ` ${failureText(saveError)}`}
        {problem !== 'refused' && hasRefusedEdits && ` ${t('source.notSaved')}`}
        {problem === 'unsent' && source.error && ` ${failureText(source.error)}`}
      </p>
      {canCopy && (
        <Button size="sm" busy={isBusy} onClick={() => void run(copy)}>
          {t('source.copy')}
        </Button>
      )}
      {isConflict && (
        <Button size="sm" busy={isBusy} onClick={() => void run(takeCloudVersion)}>
          {t('source.discard')}
        </Button>
      )}
      {hasRefusedEdits && (
        <Button size="sm" busy={isBusy} onClick={() => void run(giveUp)}>
          {t('source.giveUp')}
        </Button>
      )}
      {problem === 'refused' && (
        <Button size="sm" busy={isBusy} onClick={() => void run(tourSession.flush)}>
          {t('common:actions.retry')}
        </Button>
      )}
      {problem === 'unsent' && (
        <Button size="sm" busy={isBusy} onClick={() => void run(tourSession.sendAgain)}>
          {t('common:actions.retry')}
        </Button>
      )}
      {canCheck && (
        <Button size="sm" busy={isBusy} onClick={() => void run(check)}>
          {t('source.check')}
        </Button>
      )}
    </div>
  );
}
