import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { showUnusedFiles } from '../../../platform/errors/fileNotices.ts';
import {
  dropEarlyInput,
  keepFocusOfTextFields,
  keepInputOf,
  repeatEarlyInput,
} from '../../../platform/pages/earlyInput.ts';
import { useBoardTheme } from '../../../ui/appearance.ts';
import { addToast, dismissToast } from '../../../ui/index.ts';
import { followWorkArea } from '../../../ui/workArea.ts';
import { sheets } from '../state/index.ts';
import styles from './SheetEditor.module.css';
import { CELL_INPUT, createWorkbookEditor, type EditorLanguage, type WorkbookEditor } from './workbookEditor.ts';

export interface SheetEditorProps {
  workbook: () => WorkbookSnapshot | null;
  /** Increases when the editor has to replace its content. */
  reloadToken: number;
  editable: boolean;
  /** Called with the editor when it is ready, and with null when it is disposed. */
  onEditor: (editor: WorkbookEditor | null) => void;
}

const LINKED_IMAGES = 'sheet-linked-images';
const PASTED_AMOUNTS = 'sheet-pasted-amounts';
const MAX_SHOWN_AMOUNTS = 3;

/**
 * Creates a new editor when the language changes. The key remounts the component, so that no effect uses the disposed
 * editor.
 */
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
  const { t } = useTranslation('sheets');
  const isDark = useBoardTheme().theme === 'dark';
  const container = useRef<HTMLDivElement>(null);
  const [editor, setEditor] = useState<WorkbookEditor | null>(null);
  const [isOutdated, setOutdated] = useState(false);

  // Comes before the editor is created, which takes the focus whenever it shows a workbook.
  useEffect(() => (container.current ? keepFocusOfTextFields(container.current) : undefined), []);

  useEffect(() => {
    if (container.current) keepInputOf(container.current);
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the editor exists as long as the component is mounted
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
      toolbarName: t('toolbar'),
      readOnlyTexts: { title: t('readOnly.title'), detail: t('readOnly.detail') },
      mergedCellsText: t('mergedCells'),
      sortTexts: { ascending: t('sort.ascending'), descending: t('sort.descending'), running: t('sort.running') },
      onSortRefused: (problem) =>
        addToast({ type: 'warning', message: t(problem === 'readOnly' ? 'readOnly.detail' : `sort.${problem}`) }),
      onNotEntered: (text, reason) =>
        addToast({ type: 'warning', message: t(`notEntered.${reason}`, { text }), duration: 0 }),
      onPastedImages: () => showUnusedFiles('pasted'),
      onPasteFailed: () => addToast({ type: 'error', message: t('pasteFailed'), replaceKey: 'sheet-paste' }),
      onCutCopied: () => addToast({ type: 'info', message: t('cutCopied'), replaceKey: 'sheet-paste' }),
      onPasteChecked: (problem) => {
        if (!problem) return dismissToast(PASTED_AMOUNTS);
        const { kind, total, amounts } = problem;
        const shown = amounts.slice(0, MAX_SHOWN_AMOUNTS).map((amount) => amount.toLocaleString(language));
        const rest = amounts.length > shown.length ? ', …' : '';
        addToast({
          type: 'warning',
          message: t(`pastedAmounts.${kind}`, { total, amounts: shown.join(', ') + rest }),
          duration: 0,
          replaceKey: PASTED_AMOUNTS,
        });
      },
      onNameRefused: (text) =>
        addToast({ type: 'warning', message: t('nameRefused', { text }), replaceKey: 'sheet-name' }),
      onLinkedImages: (load) =>
        addToast({
          type: 'warning',
          message: t('linkedImages.ask'),
          duration: 0,
          replaceKey: LINKED_IMAGES,
          actions: [{ label: t('linkedImages.load'), onClick: load }],
        }),
      onOutdated: setOutdated,
      isDark,
      onChange: sheets.session.changeLater,
      onStartTyping: sheets.session.edit,
    }).then((opened) => {
      if (isOver) return opened.dispose();
      created = opened;
      setEditor(opened);
      onEditor(opened);
    });
    return () => {
      isOver = true;
      dismissToast(LINKED_IMAGES);
      dismissToast(PASTED_AMOUNTS);
      // The sheet was deleted somewhere else, so the user has not finished the open cell.
      if (sheets.store.getState().detailError) created?.cancelTyping();
      // When another sheet is opened, this runs before the page leaves the old one.
      void created?.finishTyping();
      setEditor(null);
      onEditor(null);
      // Read the latest changes before the editor is disposed.
      sheets.session.content();
      created?.dispose();
      place.remove();
    };
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the token changes when the workbook has to be replaced
  useEffect(() => {
    const shown = workbook();
    if (shown) editor?.show(shown);
  }, [editor, reloadToken]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new workbook is editable by default, so set it again
  useEffect(() => editor?.setEditable(editable), [editor, editable, reloadToken]);
  useEffect(() => editor?.setDark(isDark), [editor, isDark]);
  useEffect(() => {
    if (editor && editable) {
      void repeatEarlyInput(container.current, { whenReady: () => editor.ready, focus: editor.focus });
    } else if (editor) dropEarlyInput();
  }, [editor, editable]);

  // Otherwise, the menu of the page would keep the focus after "Save as PDF", and what the user types next would be lost.
  useEffect(() => {
    let leave: (() => void) | null = null;
    let isOver = false;
    void editor?.ready.then(() => {
      const cells = container.current?.querySelector<HTMLElement>(`#${CELL_INPUT}`);
      if (cells && !isOver) leave = followWorkArea(cells);
    });
    return () => {
      isOver = true;
      leave?.();
    };
  }, [editor]);

  return (
    <>
      {isOutdated && (
        <section className={styles.outdated} role="alert">
          <strong>{t('outdated')}</strong>
          <p>{t('outdatedDetail')}</p>
        </section>
      )}
      <div className={styles.editor} ref={container} data-sheet-editor />
    </>
  );
}
