/*
 * Renders the top bar of the slides: the document name with its status marks at the start, and a
 * toolbar for file actions, output, undo and zoom. New, open, save as, download and print are
 * handed to the parent through callbacks, while saving, undo, zoom and renaming go straight to the
 * session or the surface from the workspace context. Edit access from the slides state decides
 * which controls are enabled; opening, downloading, printing and zooming stay available without
 * it. Renaming swaps the name button for a text field and back, with its own local state.
 */
import { FileDown, FilePlus2, FolderOpen, Printer, Save, SaveAll, ZoomIn, ZoomOut } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ownTitle } from '../../../../shared/records/untitled.ts';
import { isEditingText } from '../../../board/keyboard/isEditableTarget.ts';
import { InlineName } from '../../../ui/InlineName.tsx';
import { addToast, IconButton, ignoreDoubleClick, UndoButtons } from '../../../ui/index.ts';
import { EditorToolbar, EditorToolbarMenuButton } from '../../items/chrome/EditorToolbar.tsx';
import { DocumentBar } from '../../items/chrome/OpenItemChrome.tsx';
import { describeSlideError } from '../errorTexts.ts';
import { useEditor, useSlides, useWorkspace } from '../workspaceContext.ts';
import { ServerMark, StatusPill } from './StatusPill.tsx';
import styles from './Workspace.module.css';

/**
 * Actions that the parent carries out. Save is missing from this list because the header calls the
 * session for it directly.
 */
export interface HeaderProps {
  onNew: () => void;
  onOpen: () => void;
  onSaveAs: () => void;
  onDownload: () => void;
  onPrint: () => void;
}

export function Header({ onNew, onOpen, onSaveAs, onDownload, onPrint }: HeaderProps) {
  const { t } = useTranslation('markup');
  const { surface, session } = useWorkspace();
  const { canUndo, canRedo, zoom } = useEditor((state) => state);
  const canEdit = useSlides(({ access }) => access === 'editing');
  // A deleted page counts as something to undo, so the undo button is enabled for it even when the
  // editor reports no step of its own.
  const hasDeletedPage = useSlides(({ deletedPageId }) => deletedPageId !== null);
  /** Like Ctrl+Z in an open text, this first removes what was typed there. */
  const undo = () => {
    // The order matters: execCommand returns false if the browser had nothing to undo in the text,
    // and then the step falls through to the surface. While a deleted page is remembered, the text
    // is skipped, so that one click reaches surface.undo at once.
    const isInText = !hasDeletedPage && isEditingText(document.activeElement) && document.execCommand('undo');
    if (!isInText) void surface.undo();
  };
  // The state holds a factor, so 1.25 is shown as 125. The two buttons pass 1.25 and 1 / 1.25 =
  // 0.8, which cancel each other out.
  const percent = Math.round(zoom * 100);
  const zooms = () => [
    { entries: [{ label: t('zoom.fit'), shortcut: 'Shift+1', run: surface.view.showWhole }] },
    {
      entries: [50, 100, 200, 400].map((wanted) => ({
        label: `${wanted}%`,
        ...(wanted === 100 && { shortcut: 'Mod+0' }),
        // The labels are percentages but the view takes a factor: 50 becomes 0.5 and 400 becomes
        // 4.
        run: () => surface.view.zoomTo(wanted / 100),
      })),
    },
  ];
  return (
    <DocumentBar
      start={
        <>
          <DocumentName canEdit={canEdit} />
          <StatusPill />
          <ServerMark />
        </>
      }
    >
      <EditorToolbar
        file={
          <fieldset className={styles.cluster} aria-label={t('header.documentMenu')}>
            <IconButton icon={FilePlus2} label={t('documents.new')} onClick={ignoreDoubleClick(onNew)} />
            <IconButton icon={FolderOpen} label={t('documents.open')} onClick={onOpen} />
            <IconButton
              icon={Save}
              label={t('documents.save')}
              shortcut="Mod+S"
              disabled={!canEdit}
              data-guide={canEdit ? 'slides.save' : undefined}
              onClick={() => void session.flush({ withPreview: true, isLeaving: false })}
            />
            <IconButton icon={SaveAll} label={t('documents.saveAs')} disabled={!canEdit} onClick={onSaveAs} />
          </fieldset>
        }
        result={
          <>
            <IconButton icon={FileDown} label={t('header.download')} onClick={onDownload} />
            <IconButton icon={Printer} label={t('pdfExport.print')} shortcut="Mod+P" onClick={onPrint} />
          </>
        }
        extra={
          <>
            <UndoButtons
              canUndo={(canUndo || hasDeletedPage) && canEdit}
              canRedo={canRedo && canEdit}
              undo={undo}
              redo={() => void surface.redo()}
            />
            <IconButton
              icon={ZoomOut}
              label={t('zoom.out')}
              shortcut="Mod+-"
              onClick={() => surface.view.zoomBy(1 / 1.25)}
            />
            <EditorToolbarMenuButton slot="zoom" shortLabel={t('zoom.current', { percent })} items={zooms} />
            <IconButton icon={ZoomIn} label={t('zoom.in')} shortcut="Mod++" onClick={() => surface.view.zoomBy(1.25)} />
          </>
        }
      />
    </DocumentBar>
  );
}

function DocumentName({ canEdit }: { canEdit: boolean }) {
  const { t } = useTranslation('markup');
  const { session } = useWorkspace();
  // Empty while no document is loaded. The button then shows the translated "untitled" text, but
  // the name field still starts empty, so that this placeholder can't be saved as a real title.
  const title = useSlides(({ document }) => ownTitle(document?.title ?? ''));
  const [isNaming, setNaming] = useState(false);
  if (isNaming) {
    // Closes the field first, whatever the result, so a slow or failed request doesn't keep it
    // open. A null, empty or unchanged name sends nothing. The title isn't set locally: the button
    // goes on showing the one from the slides state.
    const rename = (name: string | null) => {
      setNaming(false);
      if (!name || name === title) return;
      session.updateDocument({ title: name }).catch((error: unknown) => {
        addToast({ type: 'error', message: describeSlideError(error) });
      });
    };
    return (
      <div className={styles.naming}>
        <InlineName name={title} label={t('nameField')} onDone={rename} />
      </div>
    );
  }
  return (
    <button type="button" className={styles.name} title={title} disabled={!canEdit} onClick={() => setNaming(true)}>
      {title || t('untitled')}
    </button>
  );
}
