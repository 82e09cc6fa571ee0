/**
 * Shows a document over the board. The editor is a window of another process, which the main process places over the
 * area that this component reports.
 */

import { FileDown, Printer, Save, SaveAll, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { AreaRect, OfficeEmbedCommand } from '../../../../shared/channels/officeFiles.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { addToast, IconButton } from '../../../ui/index.ts';
import { callOffice, describeOfficeError } from '../officeCalls.ts';
import { embeddedFile, openFiles, shownStepOf } from '../openFiles.ts';
import styles from './EmbeddedEditor.module.css';
import { freeArea } from './freeArea.ts';

const COMMANDS = [
  { name: 'save', icon: Save },
  { name: 'saveAs', icon: SaveAll },
  { name: 'exportPdf', icon: FileDown },
  { name: 'print', icon: Printer },
] as const;

export function EmbeddedEditor({ boardId }: { boardId: ProjectId }) {
  const fileId = useStore(embeddedFile, (state) => state.fileId);
  const file = useStore(openFiles, ({ files }) => (fileId ? memberOf(files, fileId) : undefined));
  return fileId && file?.isEmbedded && file.boardId === boardId ? <Editor key={fileId} fileId={fileId} /> : null;
}

function Editor({ fileId }: { fileId: string }) {
  const { t } = useTranslation(['officeFiles', 'common']);
  const file = useStore(openFiles, ({ files }) => memberOf(files, fileId));
  const [isClosing, setClosing] = useState(false);
  const area = useRef<HTMLDivElement>(null);
  useEffect(() => (area.current ? reportArea(fileId, area.current) : undefined), [fileId]);
  if (!file) return null;

  async function run(name: OfficeEmbedCommand): Promise<void> {
    try {
      const { sent } = await callOffice('office-files:embed-command', { fileId, name });
      if (!sent) addToast({ type: 'warning', message: t('editor.busy') });
    } catch (error) {
      addToast({ type: 'error', message: describeOfficeError(error) });
    }
  }

  /** The editor asks about unsaved edits. If the user keeps the document, it stays here. */
  async function close(): Promise<void> {
    setClosing(true);
    try {
      await callOffice('office-files:embed-close', { fileId });
    } catch (error) {
      addToast({ type: 'error', message: describeOfficeError(error) });
    } finally {
      setClosing(false);
    }
  }

  return (
    <section
      className={styles.editor}
      aria-label={file.title}
      data-own-pointer
      // Keep these events from the board behind the document.
      onKeyDown={(event) => event.stopPropagation()}
      onWheel={(event) => event.stopPropagation()}
      onPaste={(event) => event.stopPropagation()}
    >
      <header className={styles.bar}>
        <h2>{file.title}</h2>
        <span role="status">{t(`steps.${shownStepOf(file)}`)}</span>
        {COMMANDS.filter(({ name }) => name !== 'save' || !file.readOnly).map(({ name, icon }) => (
          <IconButton
            key={name}
            icon={icon}
            label={t(`editor.${name}`)}
            disabled={isClosing}
            onClick={() => void run(name)}
          />
        ))}
        <IconButton icon={X} label={t('common:actions.close')} disabled={isClosing} onClick={() => void close()} />
      </header>
      <div ref={area} />
    </section>
  );
}

/** What the page shows above everything else: messages, menus and lists. */
const COVERS = '[data-portal] :is([role="menu"], [role="listbox"], [role="alert"], [role="status"])';

/** Reports the area until the returned function is called, which hides the editor. */
function reportArea(fileId: string, element: HTMLElement): () => void {
  let last = '';
  let frame = 0;
  const send = (rect: AreaRect | null) => {
    const next = JSON.stringify(rect);
    if (next === last) return;
    last = next;
    callOffice('office-files:embed-bounds', { fileId, rect }).catch((error) =>
      console.warn('[office] an editor could not be placed:', messageOf(error)),
    );
  };
  const measure = () => {
    // A dialog in the page needs an answer, and could be anywhere.
    if (document.querySelector('[aria-modal="true"]')) return send(null);
    const covers = [...document.querySelectorAll(COVERS)].map(rectOf).filter(({ height }) => height > 0);
    send(freeArea(rectOf(element), covers));
  };
  const measureSoon = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(measure);
  };
  const size = new ResizeObserver(measureSoon);
  size.observe(element);
  const content = new MutationObserver(measureSoon);
  content.observe(document.body, { childList: true, subtree: true });
  return () => {
    size.disconnect();
    content.disconnect();
    cancelAnimationFrame(frame);
    // After closing, there is nothing left to hide.
    if (memberOf(openFiles.getState().files, fileId)) send(null);
  };
}

function rectOf(element: Element): AreaRect {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}
