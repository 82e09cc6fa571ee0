import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { useBoardTheme } from '../../../ui/appearance.ts';
import { addToast, Opening } from '../../../ui/index.ts';
import { followWorkArea } from '../../../ui/workArea.ts';
import { sheets } from '../state/index.ts';
import styles from './SheetEditor.module.css';
import { createWorkbookEditor, type EditorPlace, type WorkbookEditor } from './workbookEditor.ts';

export interface SheetEditorProps {
  workbook: () => WorkbookSnapshot | null;
  /** Increases when the editor has to replace its content. */
  reloadToken: number;
  editable: boolean;
  /** Called with the editor when it is ready, and with null when it is disposed. */
  onEditor: (editor: WorkbookEditor | null) => void;
}

/** Each version of the workbook gets a new editor: in a used one, the editor mixes up the cells that are chosen for a formula. */
export default function SheetEditor({ reloadToken, onEditor, ...props }: SheetEditorProps) {
  const { t, i18n } = useTranslation('sheets');
  const [version, setVersion] = useState(reloadToken);
  const editor = useRef<WorkbookEditor | null>(null);
  const place = useRef<EditorPlace | null>(null);
  useEffect(() => {
    if (reloadToken === version) return;
    // A newer version waits until the open cell is finished. Its text belongs to the old version, in which rows can differ.
    void (async () => {
      const text = await editor.current?.whenTyped();
      if (text)
        addToast({ type: 'warning', message: t('notEntered', { text }), duration: 0, replaceKey: 'sheet-not-entered' });
      place.current = editor.current?.place() ?? place.current;
      setVersion(reloadToken);
    })();
  }, [reloadToken, version, t]);
  return (
    <OpenWorkbook
      key={`${i18n.language} ${version}`}
      isCurrent={reloadToken === version}
      place={place.current}
      onEditor={(opened) => {
        editor.current = opened;
        onEditor(opened);
      }}
      {...props}
    />
  );
}

type OpenWorkbookProps = Omit<SheetEditorProps, 'reloadToken'> & { isCurrent: boolean; place: EditorPlace | null };

function OpenWorkbook({ workbook, isCurrent, place: previousPlace, editable, onEditor }: OpenWorkbookProps) {
  const { t, i18n } = useTranslation('sheets');
  const isDark = useBoardTheme().theme === 'dark';
  const container = useRef<HTMLDivElement>(null);
  const isSaved = useRef(isCurrent);
  isSaved.current = isCurrent;
  const [editor, setEditor] = useState<WorkbookEditor | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the editor exists as long as the component is mounted
  useEffect(() => {
    const shown = workbook();
    if (!container.current || !shown) return;
    // The editor removes its elements later than React would, so it gets one of its own.
    const place = document.createElement('div');
    place.className = styles.place ?? '';
    container.current.append(place);
    // The editor takes the keyboard when it is ready. A title that the user is typing would continue in a cell.
    const returnFocus = ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget instanceof HTMLInputElement && !place.contains(relatedTarget)) relatedTarget.focus();
    };
    place.addEventListener('focusin', returnFocus);
    place.addEventListener('pointerdown', () => place.removeEventListener('focusin', returnFocus), { capture: true });
    let created: WorkbookEditor | null = null;
    let isOver = false;
    void createWorkbookEditor({
      container: place,
      workbook: shown,
      place: previousPlace,
      language: i18n.language === 'en' ? 'en' : 'ko',
      isDark,
      texts: { toolbar: t('toolbar'), sum: t('sum') },
      // Results that arrive after the sheet was left would otherwise replace the content of the next one.
      onChange: (read) => !isOver && isSaved.current && sheets.session.changeLater(read),
      onStartTyping: sheets.session.edit,
      onReadOnly: () => addToast({ type: 'info', message: t('readOnly'), replaceKey: 'sheet-read-only' }),
    }).then((opened) => {
      if (isOver) return opened.dispose();
      created = opened;
      setEditor(opened);
      onEditor(opened);
    });
    return () => {
      void created?.finishTyping();
      // Read the latest changes before the editor is disposed.
      sheets.session.content();
      isOver = true;
      onEditor(null);
      void created?.dispose();
    };
  }, []);
  useEffect(() => void editor?.setEditable(editable), [editor, editable]);
  useEffect(() => editor?.setDark(isDark), [editor, isDark]);
  useEffect(
    () => (container.current && editor ? followWorkArea(container.current, editor.focus) : undefined),
    [editor],
  );
  return (
    <div className={styles.editor} ref={container} data-sheet-editor>
      {!editor && <Opening />}
    </div>
  );
}
