import { PanelRight } from 'lucide-react';
import { type ReactNode, Suspense, useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { containsPoint } from '../../../shared/board/geometry/rects.ts';
import type { Point } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { pictureKey } from '../../ai/kit/page/toolState.ts';
import { assetsOfBoard } from '../../ai/kit/source/sourceAssets.ts';
import type { SourcePicture } from '../../ai/kit/source/sourcePicture.ts';
import { readPicture } from '../../board/nodes/picture/readPicture.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { IconButton, type MenuAnchor, type MenuGroup, PointMenu, Tabs } from '../../ui/index.ts';
import { useDroppedFiles } from '../../ui/useDroppedFiles.ts';
import { aiPanel, frameOf, openPanelFor, resetPanelFor } from '../ai/aiPanelState.ts';
import { AiLockOverlay } from '../ai/panel/AiRunWaitingRow.tsx';
import { restorePreparedEdit } from '../ai/reopenRecipe.ts';
import { EditorCanvas } from '../canvas/EditorCanvas.tsx';
import { toDocument } from '../canvas/view.ts';
import { DocumentUndo, ZoomBar } from '../canvas/ZoomBar.tsx';
import type { EditorDocument } from '../document/editorDocument.ts';
import { createCanvas, penOf } from '../document/surfaces.ts';
import { createDocumentCommands } from '../editor/documentCommands.ts';
import { createImageEditor, type ImageEditor } from '../editor/imageEditor.ts';
import { createLayerCommands } from '../editor/layerCommands.ts';
import { type DialogName, layersUnderPointer, type MenuActions, transformMenu } from '../editor/menus.ts';
import { notifyEditor } from '../editor/notices.ts';
import { LayersPanel } from '../panels/LayersPanel.tsx';
import { OptionBar } from '../panels/OptionBar.tsx';
import { ToolRail } from '../panels/ToolRail.tsx';
import { closeObjectSelect } from '../tools/objectSelect.ts';
import { BrushOptionsPopover, type PopoverPlace } from './BrushOptionsPopover.tsx';
import { EditorDialogs } from './EditorDialogs.tsx';
import styles from './EditorWorkspace.module.css';
import { EditorContext, type EditorParts } from './editorContext.ts';
import { AiPanel, loadEditorModulesInBackground, SourcePicker } from './lazyPanels.ts';
import { MenuBar } from './MenuBar.tsx';
import { useClipboard } from './useClipboard.ts';
import { useShortcuts } from './useShortcuts.ts';

export interface EditorWorkspaceProps {
  document: EditorDocument;
  /** The photo that was opened as a new document. */
  picture: SourcePicture | null;
  /** The board that the document belongs to. Its team pays for AI runs. */
  boardId: ProjectId | null;
  /** Starts with the crop tool. */
  isCropping?: boolean;
  isReadOnly?: boolean;
  /** Shown before the menus: the back button and the file name. */
  start: ReactNode;
  fileMenu: () => MenuGroup[];
  /** Shown after the menus: the save status. */
  end?: ReactNode;
  /** Shown over the canvas. */
  notices?: ReactNode;
  onSave: () => void;
}

type PanelTab = 'layers' | 'ai';

export function EditorWorkspace({
  document,
  picture,
  boardId,
  isCropping = false,
  isReadOnly = false,
  start,
  end,
  notices,
  fileMenu,
  onSave,
}: EditorWorkspaceProps) {
  const { t } = useTranslation('imageEditor');
  const parts = useMemo<EditorParts>(() => {
    const editor = createImageEditor(document, { isReadOnly });
    return { editor, layers: createLayerCommands(editor), commands: createDocumentCommands(editor) };
  }, [document, isReadOnly]);
  const { editor, commands } = parts;
  const [dialog, setDialog] = useState<DialogName | null>(null);
  const [menu, setMenu] = useState<{ anchor: MenuAnchor; groups: () => MenuGroup[] } | null>(null);
  const [brush, setBrush] = useState<PopoverPlace | null>(null);
  const [hasPanel, setPanel] = useState(true);
  const [tab, setTab] = useState<PanelTab>(() => (aiPanel.getState().prepared ? 'ai' : 'layers'));
  const [isPicking, setPicking] = useState(false);
  const clipboard = useClipboard(parts);
  const actions = useMemo<MenuActions & { save: () => void }>(
    () => ({
      openDialog: setDialog,
      save() {
        commands.finishEdits();
        onSave();
      },
      ...clipboard,
    }),
    [commands, clipboard, onSave],
  );
  useShortcuts(parts, actions);
  useEffect(() => {
    if (isCropping && !isReadOnly) editor.chooseTool('crop');
  }, [editor, isCropping, isReadOnly]);
  useEffect(loadEditorModulesInBackground, []);
  useDroppedFiles((files, event) => !isReadOnly && clipboard.addFiles(files, droppedAt(editor, event)));
  const frame = useStore(editor.document.state, ({ doc }) => frameOf(doc));
  const docId = useStore(editor.document.state, ({ doc }) => doc.docId);
  const photo = pictureKey(picture);
  useEffect(() => openPanelFor(photo ? [docId, photo] : [docId]), [docId, photo]);
  useEffect(() => resetPanelFor(frame), [frame]);
  useEffect(() => restorePreparedEdit(editor), [editor]);
  useEffect(() => () => closeObjectSelect(editor), [editor]);
  useEffect(() => {
    const release = windowClose.holdWork({ freeze: commands.finishEdits, thaw() {}, drain: async () => {} });
    return () => {
      release();
      commands.finishEdits();
    };
  }, [commands]);

  function openMenu(anchor: Point, point: Point): void {
    if (isReadOnly) return;
    const { tool, transform } = editor.ui.getState();
    if (transform) setMenu({ anchor, groups: () => transformMenu(parts) });
    else if (tool === 'brush' || tool === 'eraser') setBrush({ tool, ...anchor });
    else setMenu({ anchor, groups: () => layersUnderPointer(editor, point) });
  }

  return (
    <EditorContext value={parts}>
      <div className={styles.workspace} data-image-editor data-panel={hasPanel || undefined}>
        {/* The menus change the layers, which must then contain the open transform. */}
        <header className={styles.header} onPointerDownCapture={() => editor.endTransform({ isApplied: true })}>
          <span className={styles.start} onPointerDownCapture={commands.finishEdits}>
            {start}
          </span>
          <MenuBar fileMenu={fileMenu} actions={actions} />
          <span className={styles.gap} />
          <DocumentUndo />
          <span className={styles.end} onPointerDownCapture={commands.finishEdits}>
            {end}
          </span>
          <IconButton icon={PanelRight} label={t('panel')} pressed={hasPanel} onClick={() => setPanel(!hasPanel)} />
        </header>
        <OptionBar />
        <ToolRail onPickPicture={() => setPicking(true)} />
        <div className={styles.stage}>
          <EditorCanvas onMenu={openMenu}>
            <ZoomBar />
            {notices}
            <AiLockOverlay />
          </EditorCanvas>
        </div>
        {hasPanel && (
          // The layer menu merges layers, and AI tools send them. Both must contain the open transform.
          <aside
            className={styles.panel}
            aria-label={t('panel')}
            onPointerDownCapture={() => editor.endTransform({ isApplied: true })}
          >
            <Tabs className={styles.tabs} value={tab} onChange={(next) => next && setTab(next as PanelTab)}>
              <Tabs.List grow>
                <Tabs.Tab value="layers">{t('layers.title')}</Tabs.Tab>
                <Tabs.Tab value="ai">{t('ai.title')}</Tabs.Tab>
              </Tabs.List>
            </Tabs>
            {tab === 'layers' ? (
              <LayersPanel boardId={boardId} onReopened={() => setTab('ai')} />
            ) : (
              <Suspense fallback={null}>
                <AiPanel boardId={boardId} onStarted={() => setTab('layers')} />
              </Suspense>
            )}
          </aside>
        )}
      </div>
      <EditorDialogs open={dialog} onClose={() => setDialog(null)} />
      <PointMenu anchor={menu?.anchor ?? null} groups={() => menu?.groups() ?? []} onClose={() => setMenu(null)} />
      {isPicking && (
        <Suspense fallback={null}>
          <SourcePicker
            boardId={boardId}
            onClose={() => setPicking(false)}
            onPick={(picture) => void addPicture(parts, picture)}
          />
        </Suspense>
      )}
      {brush && <BrushOptionsPopover place={brush} onClose={() => setBrush(null)} />}
    </EditorContext>
  );
}

/** Returns undefined beside the document, where the picture could not be seen. */
function droppedAt({ doc, ui }: ImageEditor, { target, clientX, clientY }: DragEvent): Point | undefined {
  const room = target instanceof Element && target.closest('[data-image-canvas]')?.getBoundingClientRect();
  if (!room) return undefined;
  const point = toDocument(ui.getState().view, { x: clientX - room.left, y: clientY - room.top });
  return containsPoint({ x: 0, y: 0, width: doc().width, height: doc().height }, point) ? point : undefined;
}

async function addPicture({ editor, layers }: EditorParts, { assetId, boardId, name }: SourcePicture): Promise<void> {
  try {
    await editor.document.inserts.run(async ({ apply }) => {
      const bitmap = await readPicture(assetsOfBoard(boardId), assetId);
      const canvas = createCanvas(bitmap.width, bitmap.height);
      penOf(canvas).drawImage(bitmap, 0, 0);
      bitmap.close();
      await editor.document.idle();
      apply(() => layers.addPicture(canvas, name));
    });
  } catch {
    notifyEditor('imageEditor:notices.unreadable', { type: 'error' });
  }
}
