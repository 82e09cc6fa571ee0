import { type ClipboardEvent, type KeyboardEvent, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { tableKeyCommand } from '../../../../shared/board/table/tableInput.ts';
import { readSeveralCells } from '../../../board/nodes/table/readCells.ts';
import type { OpenText } from '../editor/textEditing.ts';
import { useEditor, useSlides, useWorkspace } from '../workspaceContext.ts';
import styles from './Workspace.module.css';

/** The elements over the canvas: a hint for the selected tool, and the text field for texts inside of objects. */
export function StageOverlay() {
  const { t } = useTranslation('markup');
  const { surface } = useWorkspace();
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
      {openText && <TextInObject key={openText.key} field={openText} />}
    </>
  );
}

function TextInObject({ field }: { field: OpenText }) {
  const { t } = useTranslation('markup');
  const { editor } = useWorkspace();
  const area = useRef<HTMLTextAreaElement>(null);
  const { text, isSelected, isCell, box, letters } = field;
  useEffect(() => {
    const focus = () => {
      area.current?.focus();
      area.current?.setSelectionRange(isSelected ? 0 : text.length, text.length);
    };
    // Without the focus, the next letter would choose a tool.
    focus();
    // The canvas takes the focus while it handles a click.
    const timer = setTimeout(() => document.activeElement !== area.current && focus());
    return () => clearTimeout(timer);
  }, [text, isSelected]);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return;
    // The cells of a table have the same keys as on boards.
    const command = isCell ? tableKeyCommand(event) : event.key === 'Escape' && ({ type: 'cancel' } as const);
    if (!command) return;
    event.preventDefault();
    if (command.type === 'newline') document.execCommand('insertText', false, '\n');
    else if (command.type === 'move') editor.moveCell(command.direction);
    else editor.closeText();
  }

  /** Several cells, for example from a spreadsheet, fill the cells from this one on. */
  function onPaste(event: ClipboardEvent): void {
    const cells = isCell && readSeveralCells(event.clipboardData);
    if (!cells) return;
    event.preventDefault();
    editor.closeText();
    editor.pasteCells(cells);
  }

  return (
    <textarea
      ref={area}
      className={styles.openText}
      data-own-escape
      aria-label={t(isCell ? 'table.cell' : 'review.memo')}
      defaultValue={text}
      style={{
        left: box.left,
        top: box.top,
        // Larger than its cell, the field would hide the next row.
        width: isCell ? box.width : Math.max(60, box.width),
        minHeight: isCell ? box.height : Math.max(28, box.height),
        fontFamily: letters.fontFamily || undefined,
        fontSize: Math.max(8, letters.fontSize),
        fontWeight: letters.fontWeight,
        fontStyle: letters.fontStyle,
        textDecoration: letters.underline ? 'underline' : undefined,
        textAlign: letters.textAlign as 'left',
        color: letters.color,
        background: letters.background || undefined,
      }}
      onChange={(event) => editor.typeText(event.currentTarget.value)}
      onKeyDown={onKeyDown}
      onPaste={onPaste}
    />
  );
}
