import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { SessionUser } from '../../../../shared/channels/auth.ts';
import {
  SIGNUP_SURVEY_GOALS_MAX,
  SIGNUP_SURVEY_QUESTIONS,
  signupSurveyStepKeys,
} from '../../../../shared/signupSurvey/signupSurveyContract.ts';
import { usePlace } from '../../../platform/pages/navigation.ts';
import { addToast, Button, IconButton } from '../../../ui/index.ts';
import styles from './SignupSurveyPrompt.module.css';
import { claimSignupSurvey, createSignupSurvey, type SignupSurveyDialog } from './signupSurvey.ts';

/** Asks new users a few optional questions. Appears once, on the home page, without blocking the work. */
export function SignupSurveyPrompt({ user }: { user: SessionUser }) {
  const [survey, setSurvey] = useState<SignupSurveyDialog | null>(null);
  const asked = useRef(false);
  const isHome = usePlace().route === 'home';
  useEffect(() => {
    if (!isHome || asked.current) return;
    asked.current = true;
    claimSignupSurvey(user).then(
      (mine) => mine && setSurvey(createSignupSurvey(user.id)),
      () => {
        // The survey is offered again at the next start.
      },
    );
  }, [isHome, user]);
  return isHome && survey && <Questions survey={survey} onClose={() => setSurvey(null)} />;
}

function Questions({ survey, onClose }: { survey: SignupSurveyDialog; onClose: () => void }) {
  const { t } = useTranslation(['survey', 'common']);
  const { survey: answers, step } = useStore(survey.store);
  const keys = signupSurveyStepKeys(answers);
  const key = keys[step] ?? 'role';
  const question = SIGNUP_SURVEY_QUESTIONS.find((known) => known.key === key);
  const chosen: readonly (string | null)[] = key === 'goals' ? answers.goals : [answers[key]];
  const isLast = step === keys.length - 1;
  const isFull = key === 'goals' && answers.goals.length === SIGNUP_SURVEY_GOALS_MAX;

  const finish = async (end: () => Promise<boolean>) => {
    onClose();
    if (await end()) return;
    const retry = { label: t('common:actions.retry'), onClick: () => void finish(end) };
    addToast({ type: 'warning', message: t('notSaved'), actions: [retry], replaceKey: 'signup-survey' });
  };

  return (
    <section className={styles.card} aria-labelledby="signup-survey">
      <header className={styles.header}>
        <div>
          <h2 id="signup-survey" className={styles.question}>
            {t(`${key}.question`)}
          </h2>
          <p className={styles.progress}>
            {t('progress', { step: step + 1, steps: keys.length })}
            {key === 'goals' && ` · ${t('goals.hint', { count: SIGNUP_SURVEY_GOALS_MAX })}`}
          </p>
        </div>
        <IconButton icon={X} size="sm" label={t('skip')} onClick={() => void finish(survey.skip)} />
      </header>
      <div className={styles.options}>
        {question?.options.map((option) => (
          <button
            key={option}
            type="button"
            className={styles.option}
            aria-pressed={chosen.includes(option)}
            disabled={isFull && !chosen.includes(option)}
            onClick={() => survey.choose(key, option)}
          >
            {t(`${key}.options.${option}` as 'role.options.other')}
          </button>
        ))}
      </div>
      <footer className={styles.actions}>
        {step > 0 && <Button onClick={survey.back}>{t('back')}</Button>}
        <Button
          variant="primary"
          disabled={!chosen.some(Boolean)}
          onClick={() => void (isLast ? finish(survey.next) : survey.next())}
        >
          {t(isLast ? 'finish' : 'next')}
        </Button>
      </footer>
    </section>
  );
}
