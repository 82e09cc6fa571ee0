/*
 * Shows the scenes of the selected type and lets the user open, rename, reorder, delete and import
 * them. The project comes from the workspace, and changes go back through edit, so the rows are
 * derived from it on each render and only the open menu, the name being edited and the dragged row
 * are local state. Dropped files and the import button both lead to useImport, while a dragged row
 * carries its scene id in the drag data. In a read-only tour, rows can still be opened, but
 * renaming, dragging, deleting and the menu are off.
 */
import { ChevronDown, ChevronUp, Flag, ImagePlus, Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { getProjectSceneEntries } from '../../../../shared/vr/vrProjectMigrations.ts';
import { InlineName } from '../../../ui/InlineName.tsx';
import { addToast, Button, confirm, type MenuAnchor, PointMenu, Progress } from '../../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../../ui/rowControls.tsx';
import { useDroppedFiles } from '../../../ui/useDroppedFiles.ts';
import { startSceneOfType } from '../../viewer/viewerTour.ts';
import { canTake } from '../tour/importFiles.ts';
import { moveScene, patchScene, patchType, removeScene } from '../tour/tourEdits.ts';
import { VrWorkflowThumbnail } from '../VrWorkflowThumbnail.tsx';
import { useWorkspace } from '../workspaceContext.ts';
import styles from './SceneList.module.css';
import { TypeChoice } from './TypeChoice.tsx';
import { useImport } from './useImport.ts';

/**
 * A type of its own tells a dragged scene apart from files or text that are dragged over the list.
 */
const DRAGGED_SCENE = 'application/x-vr-scene';

export function SceneList() {
  const { t } = useTranslation(['vrBuilder', 'common']);
  const { project, edit, isReadOnly, typeId, sceneId, showScene } = useWorkspace();
  // While progress is set, the footer shows a bar instead of the import button. With done = 2 and
  // count = 5, the bar stands at 40 percent and reads "3 / 5", because the label counts the item
  // in work.
  const { add, choose, progress, isBusy } = useImport();
  // Keeps the id and not the scene, so the menu reads the scene's current name and place when it
  // builds its entries.
  const [menu, setMenu] = useState<{ id: string; anchor: MenuAnchor } | null>(null);
  const [naming, setNaming] = useState<string | null>(null);
  const [dragged, setDragged] = useState<string | null>(null);
  const receive = async (files: readonly File[]) => {
    // An idle tour is read-only until it is loaded again, which begins when the files are dragged into the window.
    if (await canTake(project)) void add(files);
    else addToast({ type: 'warning', message: t('common:filesNotAdded', { count: files.length }), duration: 0 });
  };
  // The highlight of the panel uses this value, but only if the tour can be edited.
  const isOver = useDroppedFiles((files) => void receive(files));
  // Places and neighbors below refer to this filtered list, not to all scenes of the tour.
  const entries = getProjectSceneEntries(project).filter(([, scene]) => scene.typeId === typeId);
  const startId = startSceneOfType(project, typeId);

  // The Delete key and the menu both end here, so neither can skip the question.
  const remove = async (id: string, name: string) => {
    const isAgreed = await confirm({
      title: t('scenes.deleteTitle', { name }),
      message: t('scenes.deleteDetail'),
      confirmLabel: t('actions.delete'),
      danger: true,
    });
    if (!isAgreed) return;
    edit(removeScene(id));
    // Otherwise the workspace would keep pointing to a scene that is gone. If another scene is
    // shown, it stays.
    if (id === sceneId) showScene(null);
  };

  return (
    <div className={styles.panel} data-over={(isOver && !isReadOnly) || undefined}>
      <TypeChoice />
      <ol className={styles.scenes} aria-label={t('scenes.title')}>
        {entries.map(([id, scene]) => (
          <li
            key={id}
            className={styles.scene}
            data-current={id === sceneId || undefined}
            data-dragged={id === dragged || undefined}
            data-menu={menu?.id === id || undefined}
            draggable={naming !== id && !isReadOnly}
            onDragStart={(event) => {
              event.dataTransfer.effectAllowed = 'move';
              // The drop reads the id from here. The state below only marks the row that is being
              // dragged.
              event.dataTransfer.setData(DRAGGED_SCENE, id);
              setDragged(id);
            }}
            onDragEnd={() => setDragged(null)}
            onDragOver={(event) => {
              // Browsers hide the dragged data until the drop, so only its type can be checked.
              // Preventing the default is what allows a drop, and other content is left alone.
              if (event.dataTransfer.types.includes(DRAGGED_SCENE)) event.preventDefault();
            }}
            onDrop={(event) => edit(moveScene(event.dataTransfer.getData(DRAGGED_SCENE), id))}
            {...contextMenuHandlers((anchor) => !isReadOnly && setMenu({ id, anchor }))}
          >
            {naming === id ? (
              <InlineName
                name={scene.name}
                label={t('scenes.name')}
                onDone={(name) => {
                  // Naming ends in any case. Without a name, the scene keeps its old one.
                  setNaming(null);
                  if (name) edit(patchScene(id, { name }));
                }}
              />
            ) : (
              <button
                type="button"
                className={styles.open}
                aria-current={id === sceneId || undefined}
                data-entry
                onClick={() => showScene(id)}
                onDoubleClick={() => !isReadOnly && setNaming(id)}
                onKeyDown={(event) => {
                  // The keys need their own check, since the button itself stays enabled in a
                  // read-only tour for opening scenes.
                  if (isReadOnly) return;
                  if (event.key === 'F2') setNaming(id);
                  else if (event.key === 'Delete') void remove(id, scene.name);
                  else return;
                  // Reached only for the two handled keys. The others have returned before, so Tab
                  // and Enter keep their usual effect.
                  event.preventDefault();
                }}
              >
                <VrWorkflowThumbnail assetId={scene.image.thumbnail?.assetId} />
                <span title={scene.name}>{scene.name}</span>
                {id === startId && <Flag size={14} strokeWidth={1.8} aria-label={t('scenes.isStart')} />}
              </button>
            )}
            {!isReadOnly && naming !== id && (
              <div className={styles.controls}>
                <MoreButton
                  label={t('scenes.more', { name: scene.name })}
                  isOpen={menu?.id === id}
                  onOpen={(anchor) => setMenu({ id, anchor })}
                  onClose={() => setMenu(null)}
                />
              </div>
            )}
          </li>
        ))}
      </ol>
      <footer>
        {progress ? (
          <Progress
            label={t('scenes.importing')}
            percent={(progress.done / progress.count) * 100}
            detail={`${progress.done + 1} / ${progress.count}`}
          />
        ) : (
          <Button icon={ImagePlus} fullWidth disabled={isReadOnly} busy={isBusy} onClick={() => void choose()}>
            {t('scenes.import')}
          </Button>
        )}
      </footer>
      <PointMenu
        anchor={menu?.anchor ?? null}
        onClose={() => setMenu(null)}
        groups={() => {
          // Without an open menu, no id matches and the place is -1, which gives no entry and so
          // an empty menu. The same happens if the scene has disappeared in the meantime.
          const place = entries.findIndex(([id]) => id === menu?.id);
          const entry = entries[place];
          if (!entry) return [];
          const [id, scene] = entry;
          // For the second of three scenes, these are the ids of the first and the third. At
          // either end, one is undefined and its menu entry is left out.
          const [above, below] = [entries[place - 1]?.[0], entries[place + 1]?.[0]];
          return [
            {
              entries: [
                { label: t('actions.rename'), icon: Pencil, shortcut: 'F2', run: () => setNaming(id) },
                {
                  label: t('scenes.makeStart'),
                  icon: Flag,
                  disabled: id === startId,
                  // The start scene is stored in the type, so each type has its own.
                  run: () => edit(patchType(typeId, { startSceneId: id })),
                },
                above !== undefined && {
                  label: t('scenes.moveUp'),
                  icon: ChevronUp,
                  // The target is the neighbor's id, as for a drop on that row. Scenes of other
                  // types that lie between the two in the project therefore do not take up a step.
                  run: () => edit(moveScene(id, above)),
                },
                below !== undefined && {
                  label: t('scenes.moveDown'),
                  icon: ChevronDown,
                  run: () => edit(moveScene(id, below)),
                },
              ],
            },
            {
              entries: [
                {
                  label: t('actions.delete'),
                  icon: Trash2,
                  shortcut: 'Delete',
                  danger: true,
                  run: () => void remove(id, scene.name),
                },
              ],
            },
          ];
        }}
      />
    </div>
  );
}
