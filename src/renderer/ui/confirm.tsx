import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { create } from 'zustand';
import { Button } from './Button.tsx';
import { Dialog } from './Dialog.tsx';
import { LAYER } from './mantineTheme.ts';

/** Nobody can read a question faster. Keys pressed before were meant for what had the focus until then. */
const READING_MS = 500;

export interface Question {
  title: string;
  message?: string;
  /** Names the action: "Delete", not "OK". */
  confirmLabel: string;
  /** Must mean that nothing happens, because Escape has the same effect. For a second action, use `askWhich`. */
  cancelLabel?: string;
  danger?: boolean;
  /** When this resolves, there is nothing left to ask about: the question closes, as if the user had agreed. */
  obsolete?: Promise<unknown>;
}

interface Choice extends Omit<Question, 'cancelLabel'> {
  /** The second action. */
  otherLabel: string;
}

interface Asked extends Question {
  otherLabel?: string;
  answer: (agreed: boolean | null) => void;
}

const useQuestions = create<{ asked: Asked[] }>(() => ({ asked: [] }));

/** Asks in a dialog and resolves to the answer. Concurrent questions are shown one after another. */
export async function confirm(question: Question): Promise<boolean> {
  return (await ask(question)) === true;
}

/** Asks which of two actions is wanted. Resolves to false for the second one, and to null if the user wants neither. */
export function askWhich(question: Choice): Promise<boolean | null> {
  return ask(question);
}

function ask(question: Question | Choice): Promise<boolean | null> {
  return new Promise((resolve) => {
    const asked: Asked = {
      ...question,
      answer(agreed) {
        useQuestions.setState((state) => ({ asked: state.asked.filter((other) => other !== asked) }));
        resolve(agreed);
      },
    };
    useQuestions.setState((state) => ({ asked: [...state.asked, asked] }));
    void question.obsolete?.then(() => asked.answer(true));
  });
}

/** Rendered once in every window page. */
export function ConfirmDialog() {
  const { t } = useTranslation();
  const question = useQuestions((state) => state.asked[0]);
  const shownAt = useRef(0);
  useEffect(() => {
    if (question) shownAt.current = performance.now();
  }, [question]);
  if (!question) return null;
  const { title, message, confirmLabel, otherLabel, danger = false, answer } = question;
  const ignoreEarlyKeys = (event: KeyboardEvent) => {
    const isPress = event.key === 'Enter' || event.key === ' ';
    if (isPress && performance.now() - shownAt.current < READING_MS) event.preventDefault();
  };
  return (
    <Dialog
      open
      // With two actions, the dialog needs its close button, because none of the others cancels.
      insistent={!otherLabel}
      // Lists and menus may still be open. They must not hide what the user is asked.
      zIndex={LAYER.question}
      title={title}
      width={400}
      onClose={() => answer(null)}
      actions={
        <>
          {/* Enter confirms, except for actions that cannot be undone: there the focus starts on "Cancel". */}
          <Button data-autofocus={danger || undefined} onKeyDown={ignoreEarlyKeys} onClick={() => answer(false)}>
            {otherLabel ?? question.cancelLabel ?? t('actions.cancel')}
          </Button>
          <Button
            variant={danger ? 'danger' : 'primary'}
            data-autofocus={!danger || undefined}
            onKeyDown={ignoreEarlyKeys}
            onClick={() => answer(true)}
          >
            {confirmLabel}
          </Button>
        </>
      }
    >
      {message}
    </Dialog>
  );
}
