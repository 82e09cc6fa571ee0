import { type ClipboardEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { tableKeyCommand } from '../../../../shared/board/table/tableInput.ts';
import { readSeveralCells } from '../../../board/nodes/table/readCells.ts';
import { useSaveOnUnmount } from '../../../ui/useSaveOnUnmount.ts';
import type { CellDirection, OpenText } from '../editor/textEditing.ts';
import { useEditor, useSlides, useWorkspace } from '../workspaceContext.ts';
import styles from './Workspace.module.css';

/** The elements over the canvas: a hint for the selected tool, and the text field for texts inside of objects. */
export function StageOverlay() {
  const { t } = useTranslation('markup');
  const { editor, surface } = useWorkspace();
  const { tool, openText } = useEditor((state) => state);
  const hints: Partial<Record<string, string>> = t('hints', { returnObjects: true });
  const isMeasuring = tool === 'length' || tool === 'area';
  // Right after the user has set the scale, it is not saved yet.
  const hasScale = useSlides(({ document }) => document && surface.page()?.measure.mmPerPx != null);
  const hint = isMeasuring && !hasScale ? t('scale.missing') : hints[tool];
  return (
    <>
      {hint && (
        <p className={styles.hint} role="status">
          {hint}
        </p>
      )}
      {openText && <TextInObject key={openText.key} field={openText} onClose={editor.closeText} />}
    </>
  );
}

function TextInObject({ field, onClose }: { field: OpenText; onClose: () => void }) {
  const { t } = useTranslation('markup');
  const { editor } = useWorkspace();
  const [text, setText] = useState(field.text);
  const isDone = useRef(false);
  const area = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    // Without the focus, the next letter would choose a tool.
    area.current?.select();
    // The canvas takes the focus while it handles a click.
    const timer = setTimeout(() => document.activeElement !== area.current && area.current?.select());
    return () => clearTimeout(timer);
  }, []);

  function finish(direction?: CellDirection): void {
    if (isDone.current) return;
    isDone.current = true;
    onClose();
    if (text !== field.text || !field.move) field.done(text);
    if (direction) field.move?.(direction);
  }

  useSaveOnUnmount(() => {
    if (!isDone.current && text !== field.text) field.done(text);
  });

  function onKeyDown(event: KeyboardEvent): void {
    event.stopPropagation();
    if (event.nativeEvent.isComposing) return;
    // The cells of a table have the same keys as on boards.
    const command = field.move && tableKeyCommand(event);
    if (command) {
      event.preventDefault();
      if (command.type === 'newline') document.execCommand('insertText', false, '\n');
      else finish(command.type === 'move' ? command.direction : undefined);
    } else if (!field.move && event.key === 'Escape') {
      event.preventDefault();
      finish();
    }
  }

  /** Several cells, for example from a spreadsheet, fill the cells from this one on. */
  function onPaste(event: ClipboardEvent): void {
    const cells = field.move && readSeveralCells(event.clipboardData);
    if (!cells) return;
    event.preventDefault();
    finish();
    editor.pasteCells(cells);
  }

  return (
    <textarea
      ref={area}
      className={styles.openText}
      data-own-escape
      aria-label={t(field.label)}
      value={text}
      style={{
        left: field.left,
        top: field.top,
        // Larger than its cell, the field would hide the next row.
        width: field.move ? field.width : Math.max(60, field.width),
        minHeight: field.move ? field.height : Math.max(28, field.height),
        fontSize: Math.max(8, field.fontSize),
        textAlign: field.align as 'left',
      }}
      onChange={(event) => setText(event.currentTarget.value)}
      onKeyDown={onKeyDown}
      onPaste={onPaste}
      onBlur={() => finish()}
    />
  );
}
