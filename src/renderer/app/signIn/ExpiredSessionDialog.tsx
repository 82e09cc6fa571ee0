import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { keepCommandsFromPage } from '../../ui/index.ts';
import styles from './SignInScreen.module.css';

const TYPING_PAUSE_MS = 1_000;

/** The browser returns the focus to a text on the board, but puts the caret at its start. */
function rememberCaret(): () => void {
  const { focusNode, focusOffset = 0 } = getSelection() ?? {};
  return () => {
    const [field, selection] = [document.activeElement, getSelection()];
    if (!(field instanceof HTMLElement && field.isContentEditable)) return;
    // Others may have changed the text in the meantime.
    const isThere = focusNode && field.contains(focusNode) && focusOffset <= lengthOf(focusNode);
    if (isThere) return selection?.collapse(focusNode, focusOffset);
    selection?.selectAllChildren(field);
    selection?.collapseToEnd();
  };
}

const lengthOf = (node: Node) => (node instanceof Text ? node.length : node.childNodes.length);

/**
 * Covers a window while its session is expired. The open work stays behind the dialog. A native modal dialog is always on
 * top, so no other dialog can cover it.
 */
export function ExpiredSessionDialog({ children }: { children: ReactNode }) {
  const { t } = useTranslation('auth');
  const card = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const dialog = card.current;
    if (!dialog) return;
    let timer: ReturnType<typeof setTimeout>;
    // The session can expire while the user is typing. Focus the password only after a pause, so that it doesn't receive
    // the rest of the text.
    const focusAfterPause = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        if (document.activeElement !== dialog) return;
        const first = dialog.querySelector<HTMLElement>('input[type=password]') ?? dialog.querySelector('button');
        first?.focus();
      }, TYPING_PAUSE_MS);
    };
    const releaseCommands = keepCommandsFromPage();
    const returnCaret = rememberCaret();
    dialog.showModal();
    dialog.focus();
    dialog.addEventListener('keydown', focusAfterPause);
    focusAfterPause();
    return () => {
      clearTimeout(timer);
      releaseCommands();
      dialog.removeEventListener('keydown', focusAfterPause);
      // Closing the dialog returns the focus to the page; removing it would not.
      dialog.close();
      returnCaret();
    };
  }, []);
  return (
    <dialog
      ref={card}
      className={styles.card}
      closedby="none"
      tabIndex={-1}
      aria-label={t('again.title')}
      // The page behind handles these events in the whole window. Backspace would delete its selected objects.
      onKeyDown={(event) => event.stopPropagation()}
      onPaste={(event) => event.stopPropagation()}
    >
      {children}
    </dialog>
  );
}
