import { type KeyboardEvent as ReactKeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { UndoEntry } from '../../../../shared/board/editing/history.ts';
import { fitsTable, type TableCommand, type TableDirection } from '../../../../shared/board/table/tableCommands.ts';
import { tableKeyCommand } from '../../../../shared/board/table/tableInput.ts';
import type { TableSelection } from '../../../../shared/board/table/tableModel.ts';
import { useCanvas } from '../../canvas/CanvasContext.ts';
import { isLetter, WAITING_FIELD } from '../../keyboard/isEditableTarget.ts';
import { selectionAfterChanges } from '../../text/replaceHtmlKeepingCaret.ts';
import { createTextSync, type TextSync } from '../../text/textSync.ts';
import { undoSetting } from '../../text/undoSetting.ts';
import { zoomInOnText } from '../../text/zoomInOnText.ts';
import { readSeveralCells, readSingleCell } from './readCells.ts';
import styles from './TableNode.module.css';

interface CellEditorProps {
  text: string;
  /** The cell is selected but not edited yet. The first typed letter replaces its text. */
  isWaiting: boolean;
  isInLastRow: boolean;
  /** A new object for every click on the cell, so that effects run again. */
  selection: TableSelection;
  /**
   * Another user has moved the cell while it was being edited, so its text must not be selected. Otherwise the next
   * letter would replace it.
   */
  isMoved: boolean;
  /**
   * The caret of the last editor in this table. A moved cell gets a new editor, in which the user continues typing. Null if
   * the cell was only selected.
   */
  caret: RefObject<Caret | null>;
  /** Returns false if the command changes nothing. */
  onChange: (command: TableCommand) => boolean;
}

export type Caret = readonly [start: number, end: number];

/**
 * The field has the focus before the first letter is typed, because input methods can compose Hangul only in a focused
 * field.
 */
export function CellEditor({ text, isWaiting, isInLastRow, selection, isMoved, caret, onChange }: CellEditorProps) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const field = useRef<HTMLTextAreaElement>(null);
  const isTyped = useRef(false);
  /**
   * As in spreadsheets, arrow keys leave the cell if typing has replaced its text. After a click into the text, they
   * move the caret.
   */
  const arrowsLeave = useRef(false);
  /** The user writes a list: the cell was empty and in the last row before. */
  const isAppending = useRef(false);
  const opened = useRef<UndoEntry>(undefined);
  // The caret can't be read any more after the field was removed from the page.
  useLayoutEffect(() => {
    const editor = field.current;
    return () => {
      if (editor) caret.current = isWaiting ? null : [editor.selectionStart, editor.selectionEnd];
    };
  }, [caret, isWaiting]);
  // Another click on the same cell moves the focus to the board, so take it back. While the user types the font size, others may
  // move the cell, and the size would go into it.
  useEffect(() => {
    if (selection && document.activeElement?.matches('body, [data-board-canvas]')) {
      field.current?.focus({ preventScroll: true });
    }
  }, [selection]);
  const latest = useRef({ text, isInLastRow, isMoved, onChange });
  latest.current = { text, isInLastRow, isMoved, onChange };
  const sync = useRef<TextSync>(null);
  const isComposing = useRef(false);
  useEffect(() => {
    const editor = field.current;
    if (!editor) return;
    const { text: stored, isMoved } = latest.current;
    if (!isTyped.current) {
      editor.value = isWaiting ? '' : stored;
      if (isMoved && caret.current) editor.setSelectionRange(...caret.current);
      else editor.select();
    }
    arrowsLeave.current = isTyped.current;
    if (!isTyped.current) isAppending.current = stored === '' && latest.current.isInLastRow;
    isTyped.current = false;
    opened.current = canvas.board.history().undoEntries.at(-1);
    const save = (next: string) => latest.current.onChange({ action: 'change-cells', payload: { text: next } });
    const target = { read: () => editor.value, show: (next: string) => showText(editor, next), save };
    sync.current = isWaiting ? null : createTextSync(target, editor.value);
  }, [canvas, isWaiting, caret]);
  useEffect(() => sync.current?.(text, isComposing.current), [text]);
  useEffect(() => {
    return isWaiting || !field.current ? undefined : zoomInOnText(canvas, field.current);
  }, [canvas, isWaiting]);
  const write = () => {
    if (!isWaiting) return sync.current?.(latest.current.text, isComposing.current);
    isTyped.current = true;
    isAppending.current = latest.current.text === '' && isInLastRow;
    onChange({ action: 'edit' });
    onChange({ action: 'change-cells', payload: { text: field.current?.value ?? '' } });
  };
  // Users who write a list need another row at the end, but not after correcting the last one. If others have added rows
  // meanwhile, the next text must not replace theirs.
  const leave = (direction: TableDirection): boolean => {
    const needsCell = direction === 'down' && isAppending.current && field.current?.value !== '';
    return onChange({ action: needsCell ? 'append' : direction });
  };
  return (
    <div className={styles.editorFrame}>
      <textarea
        ref={field}
        className={styles.editor}
        rows={1}
        aria-label={t('table.cellText')}
        data-own-pointer={isWaiting ? undefined : true}
        data-own-escape={isWaiting ? undefined : true}
        {...{ [WAITING_FIELD]: isWaiting || undefined }}
        onChange={write}
        onPaste={(event) => {
          if (isWaiting) return;
          const cells = readSeveralCells(event.clipboardData);
          const singleText = readSingleCell(event.clipboardData);
          if (singleText) document.execCommand('insertText', false, singleText);
          else if (!cells || !fitsTable(cells, selection) || !onChange({ action: 'paste-cells', payload: cells }))
            return;
          event.preventDefault();
          event.stopPropagation();
        }}
        onPointerDown={() => {
          arrowsLeave.current = false;
        }}
        onCompositionStart={() => {
          isComposing.current = true;
        }}
        onCompositionEnd={() => {
          isComposing.current = false;
          write();
        }}
        onKeyDown={(event) => {
          if (isWaiting && !isLetter(event.nativeEvent)) return;
          event.stopPropagation();
          if (isWaiting || undoSetting(canvas, event.nativeEvent, opened.current)) return;
          const arrow = arrowsLeave.current && !event.nativeEvent.isComposing ? arrowOf(event) : undefined;
          // At the edge of the table, the arrow key only moves the caret.
          if (arrow && leave(arrow)) {
            event.preventDefault();
            return;
          }
          const command = tableKeyCommand(event);
          if (!command) return;
          event.preventDefault();
          if (command.type === 'newline') document.execCommand('insertText', false, '\n');
          else if (command.type !== 'move') onChange({ action: 'cancel' });
          else if (!leave(command.direction) && command.direction === 'down') onChange({ action: 'enter' });
        }}
      />
    </div>
  );
}

const ARROWS = { ArrowLeft: 'left', ArrowRight: 'right', ArrowUp: 'up', ArrowDown: 'down' } as const;

function arrowOf({ key, shiftKey, ctrlKey, metaKey, altKey }: ReactKeyboardEvent) {
  if (shiftKey || ctrlKey || metaKey || altKey || !Object.hasOwn(ARROWS, key)) return undefined;
  return ARROWS[key as keyof typeof ARROWS];
}

function showText(field: HTMLTextAreaElement, text: string): void {
  const change = { before: field.value, after: text };
  const [start = 0, end = 0] = selectionAfterChanges([field.selectionStart, field.selectionEnd], change);
  field.value = text;
  field.setSelectionRange(start, end);
}
