import { ImageUp } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isEditingText } from '../../../board/keyboard/isEditableTarget.ts';
import { hasOnlyCells } from '../../../board/nodes/table/readCells.ts';
import { textOf } from '../../../locales/index.ts';
import { Button, Message } from '../../../ui/index.ts';
import styles from './Source.module.css';
import { SourcePicker } from './SourcePicker.tsx';
import { SOURCE_FAILURES, type SourcePicture } from './sourcePicture.ts';
import { useSourceFile } from './useSourceFile.ts';

interface SourceDropProps {
  /** The board whose pictures the picker shows first. */
  boardId: ProjectId | null;
  onPick: (picture: SourcePicture) => void;
}

/** Lets the user drop, paste or choose the source picture of a tool. */
export function SourceDrop({ boardId, onPick }: SourceDropProps) {
  const { t } = useTranslation('aiTools');
  const [isPicking, setPicking] = useState(false);
  const file = useSourceFile(onPick);
  usePastedFile((pasted) => void (file.isSaving || file.take(pasted)));
  return (
    <div className={styles.drop} data-busy={file.isSaving || undefined} {...file.handlers}>
      <Message
        icon={ImageUp}
        title={t(file.isSaving ? 'source.saving' : 'source.drop')}
        detail={
          file.failure ? (
            <span className={styles.failure} role="alert">
              {textOf(SOURCE_FAILURES[file.failure])}
            </span>
          ) : (
            t('source.dropDetail')
          )
        }
      >
        <Button variant="primary" busy={file.isSaving} onClick={() => setPicking(true)}>
          {t('source.choose')}
        </Button>
      </Message>
      {isPicking && <SourcePicker boardId={boardId} onPick={onPick} onClose={() => setPicking(false)} />}
    </div>
  );
}

/**
 * Receives files that are pasted anywhere on the page, except in fields. The browser sends the event to the text that was
 * clicked last, or to the body, so it usually doesn't reach the drop area.
 */
function usePastedFile(onFile: (file: File) => void): void {
  const latest = useRef(onFile);
  latest.current = onFile;
  useEffect(() => {
    const paste = (event: ClipboardEvent) => {
      const { target, clipboardData, defaultPrevented } = event;
      const [file] = clipboardData?.files ?? [];
      // Spreadsheets also put an image of the copied cells on the clipboard.
      if (!file || !clipboardData || hasOnlyCells(clipboardData)) return;
      const isBehindDialog = document.querySelector('[aria-modal="true"]') !== null;
      if (defaultPrevented || isEditingText(target) || isBehindDialog) return;
      event.preventDefault();
      latest.current(file);
    };
    addEventListener('paste', paste);
    return () => removeEventListener('paste', paste);
  }, []);
}
