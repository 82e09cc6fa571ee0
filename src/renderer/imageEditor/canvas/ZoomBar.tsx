import { Maximize, ZoomIn, ZoomOut } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { ActionMenu, IconButton, UndoButtons } from '../../ui/index.ts';
import { hasUnfinishedEdit } from '../editor/imageEditor.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../page/editorContext.ts';
import styles from './EditorCanvas.module.css';

const STEPS = [25, 50, 100, 200, 400, 800];

/** Shows and changes the zoom, in screen pixels for each pixel of the document. */
export function ZoomBar() {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  const zoom = useEditorUi(({ view }) => view.zoom) * devicePixelRatio;
  const percent = zoom < 0.1 ? (zoom * 100).toFixed(1) : Math.round(zoom * 100);
  return (
    // Otherwise, the canvas below would start a stroke.
    <div className={styles.zoomBar} onPointerDown={(event) => event.stopPropagation()}>
      <IconButton icon={ZoomOut} size="sm" tipSide="top" label={t('view.zoomOut')} onClick={() => editor.zoomBy(-2)} />
      <ActionMenu
        groups={() => [
          {
            entries: STEPS.map((step) => ({
              label: `${step}%`,
              run: () => editor.zoomTo(step / 100 / devicePixelRatio),
            })),
          },
        ]}
      >
        <button type="button" className={styles.percent} aria-label={`${t('tools.zoom')} ${percent}%`}>
          {percent}%
        </button>
      </ActionMenu>
      <IconButton icon={ZoomIn} size="sm" tipSide="top" label={t('view.zoomIn')} onClick={() => editor.zoomBy(2)} />
      <IconButton
        icon={Maximize}
        size="sm"
        tipSide="top"
        label={t('view.fit')}
        shortcut="Mod+0"
        onClick={() => editor.fit()}
      />
    </div>
  );
}

export function DocumentUndo() {
  const { editor } = useImageEditor();
  const canUndo = useEditorDocument((state) => state.canUndo);
  const canRedo = useEditorDocument((state) => state.canRedo);
  const isUnfinished = useEditorUi(hasUnfinishedEdit);
  return (
    <UndoButtons
      canUndo={(canUndo || isUnfinished) && !editor.isReadOnly}
      canRedo={canRedo && !editor.isReadOnly}
      undo={editor.undo}
      redo={editor.document.redo}
    />
  );
}
