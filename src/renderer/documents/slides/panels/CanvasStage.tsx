import { type ClipboardEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { tableKeyCommand } from '../../../../shared/board/table/tableInput.ts';
import { isLetter, WAITING_FIELD } from '../../../board/keyboard/isEditableTarget.ts';
import { undoOrRedo } from '../../../board/keyboard/shortcuts.ts';
import { readSeveralCells, readSingleCell } from '../../../board/nodes/table/readCells.ts';
import { useSaveOnUnmount } from '../../../ui/useSaveOnUnmount.ts';
import { isPlanReplaced } from '../canvas/planScale.ts';
import type { CellDirection, OpenText } from '../editor/textEditing.ts';
import { BOLD, type MarkupStyle } from '../objects/style.ts';
import { useEditor, useSlides, useWorkspace } from '../workspaceContext.ts';
import { isStyleKey } from './useShortcuts.ts';
import styles from './Workspace.module.css';

/** The elements over the canvas: a hint for the selected tool, and the text field for texts inside of objects. */
export function StageOverlay() {
  const { t } = useTranslation('markup');
  const { editor, surface } = useWorkspace();
  const { tool, openText } = useEditor((state) => state);
  const hints: Partial<Record<string, string>> = t('hints', { returnObjects: true });
  const isMeasuring = tool === 'length' || tool === 'area';
  const saved = useSlides(({ document }) => document?.page.measure);
  // Right after the user has set the scale, it is not saved yet.
  const measure = saved && surface.page()?.measure;
  const scaleHint = !measure?.mmPerPx
    ? t('scale.missing')
    : isPlanReplaced(surface.ownObjects(), measure) && t('scale.otherPlan');
  const hint = (isMeasuring && scaleHint) || hints[tool];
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

const cssOf = ({ bold, italic, underline }: MarkupStyle) => ({
  fontWeight: bold ? BOLD : undefined,
  fontStyle: italic ? 'italic' : undefined,
  textDecoration: underline ? 'underline' : undefined,
});

function TextInObject({ field, onClose }: { field: OpenText; onClose: () => void }) {
  const { t } = useTranslation('markup');
  const { editor, surface } = useWorkspace();
  const [text, setText] = useState(field.text);
  const { isWaiting = false } = field;
  const isDone = useRef(false);
  const hasTyped = useRef(false);
  const area = useRef<HTMLTextAreaElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the field opens
  useEffect(() => {
    const takeFocus = () => {
      area.current?.select();
      if (field.isContinued) area.current?.setSelectionRange(text.length, text.length);
    };
    // Without the focus, the next letter would choose a tool.
    takeFocus();
    // The canvas takes the focus while it handles a click.
    const timer = setTimeout(() => document.activeElement !== area.current && takeFocus());
    return () => clearTimeout(timer);
  }, []);

  function finish(direction?: CellDirection): void {
    if (isDone.current) return;
    isDone.current = true;
    onClose();
    if (text !== field.text || !field.cell) field.done(text);
    if (direction) field.cell?.move(direction);
  }

  useSaveOnUnmount(() => {
    if (!isDone.current && text !== field.text) field.done(text);
  });

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>): void {
    // Space moves the canvas. No text begins with it. In a new table, Tab already leads to the next cell.
    const isForCanvas = event.key === ' ' || !isLetter(event.nativeEvent);
    if (isWaiting && isForCanvas && !(field.cell && event.key === 'Tab')) return;
    if (isStyleKey(event.nativeEvent)) return;
    event.stopPropagation();
    if (event.nativeEvent.isComposing) return;
    const step = hasTyped.current ? null : undoOrRedo(event.nativeEvent);
    if (field.cell && step) {
      event.preventDefault();
      void field.cell.reopenAfter(surface[step], { isUndo: step === 'undo' });
      return;
    }
    // The cells of a table have the same keys as on boards.
    const command = field.cell && tableKeyCommand(event);
    if (command) {
      event.preventDefault();
      if (command.type === 'newline') document.execCommand('insertText', false, '\n');
      else finish(command.type === 'move' ? command.direction : undefined);
    } else if (!field.cell && event.key === 'Escape') {
      event.preventDefault();
      finish();
    }
  }

  /** Several cells, for example from a spreadsheet, fill the cells from this one on. */
  function onPaste(event: ClipboardEvent<HTMLTextAreaElement>): void {
    if (isWaiting) return;
    const singleText = readSingleCell(event.clipboardData);
    if (singleText) {
      event.preventDefault();
      document.execCommand('insertText', false, singleText);
      return;
    }
    const cells = field.cell && readSeveralCells(event.clipboardData);
    if (!cells || !field.cell?.canPaste(cells)) return;
    event.preventDefault();
    finish();
    field.cell.paste(cells);
  }

  return (
    <textarea
      ref={area}
      className={styles.openText}
      data-own-escape={isWaiting ? undefined : true}
      {...{ [WAITING_FIELD]: isWaiting || undefined }}
      // Otherwise, the on-screen keyboard of a tablet would cover the shape that was just drawn.
      inputMode={isWaiting ? 'none' : undefined}
      aria-label={t(field.label)}
      value={text}
      style={{
        left: field.left,
        top: field.top,
        // Larger than its cell, the field would hide the next row.
        width: field.cell ? field.width : Math.max(60, field.width),
        minHeight: field.cell ? field.height : Math.max(28, field.height),
        fontSize: Math.max(8, field.fontSize),
        textAlign: field.align as 'left',
        ...(field.letters && cssOf(field.letters)),
      }}
      onChange={(event) => {
        hasTyped.current = true;
        setText(event.currentTarget.value);
        if (isWaiting) editor.startText();
        editor.showOpenText();
      }}
      onKeyDown={onKeyDown}
      onPaste={onPaste}
      onBlur={({ relatedTarget }) => {
        if (isDone.current) return;
        finish();
        // After choosing a font, for example, the user goes on typing in the cell.
        if (field.cell && relatedTarget) editor.pauseCell(field);
      }}
    />
  );
}
