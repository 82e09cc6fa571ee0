import { FileText } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import { MAX_DOCUMENT_TITLE_LENGTH } from '../../../../shared/limits.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { listOf } from '../../../../shared/records/looseValues.ts';
import { ownTitle } from '../../../../shared/records/untitled.ts';
import { Popover } from '../../../ui/index.ts';
import { changePageIcon } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import styles from './PageDetail.module.css';

export interface PageHeaderProps {
  page: PageRecord | null;
  isEditable: boolean;
  /** Moves the cursor to the start of the text. Null until the editor below the title is loaded. */
  focusStart: (() => void) | null;
}

export function PageHeader({ page, isEditable, focusStart }: PageHeaderProps) {
  return (
    <header className={styles.title}>
      <IconField page={page} disabled={!isEditable} />
      <TitleField page={page} disabled={!isEditable} focusStart={focusStart} />
    </header>
  );
}

function TitleField({
  page,
  disabled,
  focusStart,
}: {
  page: PageRecord | null;
  disabled: boolean;
  focusStart: PageHeaderProps['focusStart'];
}) {
  const isReady = focusStart !== null;
  const { t } = useTranslation('pages');
  const field = useRef<HTMLTextAreaElement>(null);
  const { pendingOpenPage, selectedPageId, unsentTitle } = useStore(pages.store);
  const isNew = page !== null && pendingOpenPage === page.id && selectedPageId === page.id;
  const storedTitle = unsentTitle ?? page?.title ?? '';
  // The server stores this default for pages without a title.
  const title = ownTitle(storedTitle);
  useEffect(() => {
    const { current } = field;
    if (current && current !== document.activeElement) current.value = title;
  }, [title]);
  const isTitleDone = useRef(false);
  // The editor below can take longer to load than the title.
  useEffect(() => {
    if (!isNew || disabled || !field.current) return;
    pages.store.setState({ pendingOpenPage: null });
    field.current.focus();
  }, [isNew, disabled]);
  useEffect(() => {
    if (!isReady) return;
    // An empty page invites the user to write, so the first letters must not be lost.
    const isInviting = isTitleDone.current || (!disabled && isEmpty(pages.detail.blocks()));
    const isTyping = document.activeElement?.matches('input, textarea, [contenteditable=true]');
    if (isInviting && !isTyping) focusText();
  }, [isReady, disabled]);
  return (
    <textarea
      ref={field}
      className={styles.name}
      rows={1}
      defaultValue={title}
      placeholder={t('untitled')}
      aria-label={t('titleField')}
      maxLength={MAX_DOCUMENT_TITLE_LENGTH}
      readOnly={disabled}
      onChange={({ currentTarget }) => {
        removeLineBreaks(currentTarget);
        pages.detail.changeTitle(currentTarget.value.trim());
      }}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
        event.preventDefault();
        // At its old place, the cursor may have text selected, which the next letters would replace.
        if (focusStart) return focusStart();
        // The title is complete, so the text gets the focus as soon as it is loaded.
        isTitleDone.current = true;
        event.currentTarget.blur();
      }}
    />
  );
}

/** A cell that is copied from a spreadsheet ends with a line break, which would leave an empty line below the title. */
function removeLineBreaks(field: HTMLTextAreaElement): void {
  const { value, selectionStart } = field;
  if (!value.includes('\n')) return;
  field.value = value.replace(/\s*\n\s*$/, '').replace(/\s*\n\s*/g, ' ');
  field.setSelectionRange(selectionStart, selectionStart);
}

function isEmpty(blocks: readonly PageBlock[]): boolean {
  return blocks.every(({ type, content }) => type === 'paragraph' && listOf(content).length === 0);
}

function focusText(): void {
  document.querySelector<HTMLElement>('.bn-editor')?.focus();
}

const ICONS = [...'📝📐📏🪟🚪🛋🛏🪑🚿🛁🚽💡🔌🧱🪵🪨🎨🖼🌿🔨🔧📦🚚🏠🏢🏗📅✅📌💬💰⭐'];

function IconField({ page, disabled }: { page: PageRecord | null; disabled: boolean }) {
  const { t } = useTranslation('pages');
  const [isOpen, setOpen] = useState(false);
  const choose = (icon: string | null) => {
    setOpen(false);
    if (page) void changePageIcon(page.id, icon);
  };
  return (
    <Popover opened={isOpen} onChange={setOpen} position="bottom-start" trapFocus>
      <Popover.Target>
        <button
          type="button"
          className={styles.icon}
          disabled={disabled}
          aria-label={t('icon')}
          onClick={() => setOpen(!isOpen)}
        >
          {page?.icon ?? <FileText size={24} strokeWidth={1.4} aria-hidden />}
        </button>
      </Popover.Target>
      <Popover.Dropdown aria-modal className={styles.icons}>
        {ICONS.map((icon) => (
          <button key={icon} type="button" aria-label={icon} onClick={() => choose(icon)}>
            {icon}
          </button>
        ))}
        {page?.icon && (
          <button type="button" onClick={() => choose(null)}>
            {t('iconRemove')}
          </button>
        )}
      </Popover.Dropdown>
    </Popover>
  );
}
