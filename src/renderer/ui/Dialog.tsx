import { Modal } from '@mantine/core';
import { X } from 'lucide-react';
import { type FormEvent, type KeyboardEvent, type ReactNode, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from './Button.tsx';
import styles from './Dialog.module.css';
import { useEscape } from './escape.ts';
import { keepFocusInside } from './focusInside.ts';
import { useFocusReturn } from './focusReturn.ts';
import { ignoreDoubleClick } from './ignoreDoubleClick.ts';

export interface DialogProps {
  open: boolean;
  onClose: () => void;
  title: string;
  /** The buttons, with the confirming one last. */
  actions?: ReactNode;
  width?: number;
  /**
   * For a question that needs an answer: there is no close button, and a click outside does nothing. Escape still
   * cancels.
   */
  insistent?: boolean;
  /** The layer, if it isn't the usual one of dialogs. */
  zIndex?: number;
  children?: ReactNode;
}

export function Dialog({
  open,
  onClose,
  title,
  actions,
  width = 420,
  insistent = false,
  zIndex,
  children,
}: DialogProps) {
  const { t } = useTranslation();
  useEscape(open, onClose);
  useFocusReturn(open);
  const typing = useTypedText();
  return (
    <Modal.Root
      opened={open}
      onClose={onClose}
      size={width}
      closeOnClickOutside={false}
      returnFocus={false}
      zIndex={zIndex}
    >
      {/* The second click of a double click on a button must not close the dialog that the first one has opened. */}
      <Modal.Overlay onClick={ignoreDoubleClick(() => insistent || typing.hasText() || onClose())} />
      <Modal.Content
        ref={holdFocus}
        classNames={{ content: styles.content }}
        onKeyDownCapture={ignoreHeldEnter}
        {...typing.handlers}
      >
        <header className={styles.header}>
          <Modal.Title className={styles.title} tabIndex={-1}>
            {title}
          </Modal.Title>
          {!insistent && <IconButton icon={X} size="sm" label={t('actions.close')} onClick={onClose} />}
        </header>
        {children && <Modal.Body className={styles.body}>{children}</Modal.Body>}
        {actions && <footer className={styles.actions}>{actions}</footer>}
      </Modal.Content>
    </Modal.Root>
  );
}

/** Search fields don't count, nor do lists with a text field. */
const TEXT_FIELDS = 'textarea, input:is([type="text"], :not([type])):not([aria-haspopup])';

/** Shown while a submit is running, and after it was refused. */
const UNFINISHED_SUBMIT = '[aria-busy="true"], [role="alert"], [aria-invalid="true"]';

/**
 * Finds out whether the dialog contains text that the user has typed and not submitted successfully. A click outside must
 * not discard it: it often happens by mistake, and on phones people tap there to hide the keyboard.
 */
function useTypedText() {
  const typed = useRef(new Set<HTMLInputElement>());
  const submitted = useRef(new Set<HTMLInputElement>());
  const isFilled = ({ isConnected, value }: HTMLInputElement) => isConnected && value.trim() !== '';
  const isUnfinished = (field: HTMLInputElement) =>
    isFilled(field) && field.closest('[role="dialog"]')?.querySelector(UNFINISHED_SUBMIT) != null;
  return {
    hasText: () => [...typed.current].some(isFilled) || [...submitted.current].some(isUnfinished),
    handlers: {
      onInput: ({ target }: FormEvent) => {
        const field = target as HTMLInputElement;
        if (field.matches(TEXT_FIELDS)) typed.current.add(field);
      },
      onSubmit: () => {
        for (const field of typed.current) submitted.current.add(field);
        typed.current.clear();
      },
    },
  };
}

/** Enter may still be held from the button that has opened the dialog. It must not also answer the question here. */
function ignoreHeldEnter(event: KeyboardEvent): void {
  if (event.key === 'Enter' && event.repeat && event.target instanceof HTMLButtonElement) event.preventDefault();
}

/** Focuses the title. Otherwise the focus would start on the close button, whose tooltip covers the content. */
function holdFocus(content: HTMLElement | null) {
  const title = content?.querySelector('h2');
  if (!content || !title) return;
  if (!content.querySelector('[data-autofocus]')) title.setAttribute('data-autofocus', '');
  return keepFocusInside(content, () => title.focus({ preventScroll: true }));
}
