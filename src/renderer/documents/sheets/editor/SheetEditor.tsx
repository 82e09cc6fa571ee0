import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { useBoardTheme } from '../../../ui/appearance.ts';
import { sheets } from '../state/index.ts';
import styles from './SheetEditor.module.css';
import { createWorkbookEditor, type EditorLanguage, type WorkbookEditor } from './workbookEditor.ts';

export interface SheetEditorProps {
  workbook: () => WorkbookSnapshot | null;
  /** Changes when the editor has to show other content than its own. */
  reloadToken: number;
  editable: boolean;
  /** Gets the editor while it is shown, and then null. */
  onEditor: (editor: WorkbookEditor | null) => void;
}

/** Another language needs a new editor. With the key, no effect can reach the old one after its disposal. */
export default function SheetEditor(props: SheetEditorProps) {
  const { i18n } = useTranslation();
  const language = i18n.language === 'en' ? 'en' : 'ko';
  return <LocalizedEditor key={language} language={language} {...props} />;
}

function LocalizedEditor({
  workbook,
  reloadToken,
  editable,
  language,
  onEditor,
}: SheetEditorProps & { language: EditorLanguage }) {
  const isDark = useBoardTheme().theme === 'dark';
  const container = useRef<HTMLDivElement>(null);
  const [editor, setEditor] = useState<WorkbookEditor | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: one editor as long as this is mounted
  useEffect(() => {
    if (!container.current) return;
    // The editor removes its elements later than React would, so each one gets its own.
    const place = document.createElement('div');
    place.className = styles.place ?? '';
    container.current.append(place);
    let created: WorkbookEditor | null = null;
    let isOver = false;
    void createWorkbookEditor({
      container: place,
      language,
      isDark,
      onChange: sheets.session.changeLater,
      onStartTyping: () => void sheets.session.edit(),
    }).then((opened) => {
      if (isOver) return opened.dispose();
      created = opened;
      setEditor(opened);
      onEditor(opened);
    });
    return () => {
      isOver = true;
      setEditor(null);
      onEditor(null);
      // What was changed last has to be read before the editor is gone.
      sheets.session.content();
      created?.dispose();
      place.remove();
    };
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the token says when the workbook is another one
  useEffect(() => {
    const shown = workbook();
    if (shown) editor?.show(shown);
  }, [editor, reloadToken]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new workbook can be edited until it is told otherwise
  useEffect(() => editor?.setEditable(editable), [editor, editable, reloadToken]);
  useEffect(() => editor?.setDark(isDark), [editor, isDark]);

  return <div className={styles.editor} ref={container} data-sheet-editor />;
}
