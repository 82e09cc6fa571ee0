/*
 * Lays out the editor of the open tour: top bar, scene list, stage and settings, with the preview
 * on top. The tour itself lives in `tourSession`, while this component holds what the user looks
 * at: type, scene, selected hotspot and the kind being placed. On a change, these wishes are
 * checked against the project and combined into one value, which the panels get through the
 * context and the keyboard handler through a ref. Edits go back through `tourSession.edit`, which
 * leads to a new project and a new value.
 */
import { ChevronLeft, Play } from 'lucide-react';
import { type ReactNode, Suspense, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { MAX_TOUR_TITLE_LENGTH } from '../../../shared/limits.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { VrHotspotDesignKind } from '../../../shared/vr/model.ts';
import { needsKey } from '../../board/keyboard/isEditableTarget.ts';
import { undoOrRedo } from '../../board/keyboard/shortcuts.ts';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { InlineName } from '../../ui/InlineName.tsx';
import { Button, IconButton, UndoButtons } from '../../ui/index.ts';
import { followWorkArea, workArea } from '../../ui/workArea.ts';
import { VrAssetsProvider } from '../viewer/assets.tsx';
import type { PanoramaController } from '../viewer/panorama/panoramaController.ts';
import { startSceneOfType } from '../viewer/viewerTour.ts';
import { ExportButton } from './exports/ExportButton.tsx';
import { SettingsPanel } from './panels/SettingsPanel.tsx';
import { PublishButton } from './publishing/PublishButton.tsx';
import { SaveState } from './SaveState.tsx';
import { SourceBanner } from './SourceBanner.tsx';
import { SceneList } from './scenes/SceneList.tsx';
import { builderAssets } from './tour/builderAssets.ts';
import { releaseWhenIdle } from './tour/idleTour.ts';
import { leaveTour, type OpenTarget } from './tour/openTour.ts';
import { followTeamRights } from './tour/teamRights.ts';
import { removeHotspot, renameTour } from './tour/tourEdits.ts';
import { isTourReadOnly, tourSession, useTour } from './tour/tourSession.ts';
import { VrTopBar } from './VrTopBar.tsx';
import styles from './Workspace.module.css';
import { type HotspotSelection, WorkspaceContext, type WorkspaceValue } from './workspaceContext.ts';

// The panorama library is large, and the list of tours does not need it.
const Stage = loadOnDemand(async () => ({ default: (await import('./Stage.tsx')).Stage }));
const Preview = loadOnDemand(async () => ({ default: (await import('./Preview.tsx')).Preview }));

/**
 * The parent uses the id of the project as the key, so another tour starts with fresh state, and
 * no selection or scene id carries over.
 */
export function Workspace({ onOpen }: { onOpen: (target: OpenTarget) => Promise<void> }) {
  const { t } = useTranslation(['vrBuilder', 'common']);
  const tour = useTour();
  const { project, canUndo, canRedo } = tour;
  // This and the next id are only wishes. The type or scene may have been removed since, for
  // example by an undo, so use `typeId` and `sceneId` of the value below instead.
  const [wantedTypeId, setTypeId] = useState<string | null>(null);
  const [wantedId, showScene] = useState<string | null>(null);
  const [selection, select] = useState<HotspotSelection | null>(null);
  const [placing, setPlacing] = useState<VrHotspotDesignKind | null>(null);
  const [isPreviewing, setPreviewing] = useState(false);
  const [isNaming, setNaming] = useState(false);
  // A ref and not state, because a new controller needs no new render: `currentView` and `lookAt`
  // read it at the moment they are called.
  const panorama = useRef<PanoramaController | null>(null);
  // Keeps the same identity over all renders, so the stage doesn't see a new callback after every
  // edit.
  const onPanorama = useCallback((controller: PanoramaController | null) => {
    panorama.current = controller;
  }, []);

  const isReadOnly = isTourReadOnly(tour);
  const title = project?.title || t('untitled');
  useEffect(() => {
    document.title = `${title} — ${t('title')}`;
  }, [title, t]);

  // Inside the methods of this object, `showScene` and `setPlacing` mean the state setters above
  // and not the methods themselves, because the name of a method isn't in scope in its own body.
  // Renaming a setter needs care for this reason.
  const value = useMemo((): WorkspaceValue | null => {
    if (!project) return null;
    const wanted = wantedId === null ? undefined : memberOf(project.scenes, wantedId);
    // Falls back to the active type of the project if the wanted one is null or no longer exists.
    // With types a and b and the wish c, the result is the active type.
    const typeId = project.types.some(({ id }) => id === wantedTypeId) ? String(wantedTypeId) : project.activeTypeId;
    // A wanted scene counts only if it still exists and belongs to the type shown. If it was
    // deleted, `wanted` is undefined, its type can't match, and the start scene of the type is
    // shown instead.
    const sceneId = wanted?.typeId === typeId ? wantedId : startSceneOfType(project, typeId);
    return {
      project,
      edit: tourSession.edit,
      isReadOnly,
      typeId,
      // Clearing the wanted scene lets the start scene of the new type appear. The selection has
      // to go too, because it names a hotspot of the scene that was shown before.
      showType(id) {
        select(null);
        showScene(null);
        setTypeId(id);
        tourSession.rememberType(id);
      },
      sceneId,
      scene: (sceneId !== null && memberOf(project.scenes, sceneId)) || null,
      // A scene can belong to another type than the one shown, for example when a link leads
      // there. The type then has to change along with it, or the check above would reject the
      // scene and show the start scene of the old type.
      showScene(id) {
        select(null);
        showScene(id);
        const nextTypeId = id === null ? null : memberOf(project.scenes, id)?.typeId;
        if (!nextTypeId || nextTypeId === typeId) return;
        setTypeId(nextTypeId);
        tourSession.rememberType(nextTypeId);
      },
      selection,
      select,
      placing,
      // Placing and selecting exclude each other here, so this drops the selection for any kind.
      // With null it ends both, which the Escape key relies on.
      setPlacing(kind) {
        select(null);
        setPlacing(kind);
      },
      // Null while no panorama is mounted. `lookAt` does nothing in that case.
      currentView: () => panorama.current?.view() ?? null,
      lookAt: (view) => void panorama.current?.lookTo(view, 0),
    };
  }, [project, isReadOnly, wantedTypeId, wantedId, selection, placing]);
  // The hooks have to stay above the early return below, because React needs the same hooks in the
  // same order on every render, also while no project is open. This is why the key handler accepts
  // a null value.
  useWorkspaceKeys(value, isPreviewing);
  useEffect(releaseWhenIdle, []);
  const isTeamTour = project?.teamSource !== undefined;
  // Depends on a boolean and not on the project, so an edit doesn't stop and restart the following
  // of the rights.
  useEffect(() => (isTeamTour ? followTeamRights() : undefined), [isTeamTour]);
  if (!project || !value) return null;

  return (
    <VrAssetsProvider assets={builderAssets}>
      <WorkspaceContext value={value}>
        <div className={styles.window} inert={isPreviewing}>
          <VrTopBar
            project={project}
            start={<IconButton icon={ChevronLeft} label={t('backToList')} onClick={() => void leaveTour()} />}
            title={
              isNaming ? (
                <InlineName
                  name={title}
                  label={t('name')}
                  maxLength={MAX_TOUR_TITLE_LENGTH}
                  onDone={(name) => {
                    // The field closes in any case. Without a name, the title stays as it was and
                    // no edit is made.
                    setNaming(false);
                    if (name) tourSession.edit(renameTour(name));
                  }}
                />
              ) : (
                <button
                  type="button"
                  className={styles.name}
                  disabled={isReadOnly}
                  aria-label={t('rename', { name: title })}
                  onClick={() => setNaming(true)}
                >
                  {title}
                </button>
              )
            }
          >
            <SaveState />
            <UndoButtons
              canUndo={canUndo && !isReadOnly}
              canRedo={canRedo && !isReadOnly}
              undo={tourSession.undo}
              redo={tourSession.redo}
            />
            <ExportButton project={project} />
            <PublishButton project={project} />
            <Button
              icon={Play}
              variant="primary"
              disabled={Object.keys(project.scenes).length === 0}
              onClick={() => setPreviewing(true)}
            >
              {t('preview.open')}
            </Button>
          </VrTopBar>
          <SourceBanner onOpen={onOpen} />
          <div className={styles.body}>
            <div className={styles.scenes}>
              <SceneList />
            </div>
            <StageArea>
              <Suspense fallback={null}>
                <Stage onPanorama={onPanorama} />
              </Suspense>
            </StageArea>
            <SettingsPanel />
          </div>
        </div>
        {isPreviewing && (
          <Suspense fallback={null}>
            <Preview onClose={() => setPreviewing(false)} />
          </Suspense>
        )}
      </WorkspaceContext>
    </VrAssetsProvider>
  );
}

/**
 * Wraps the stage as the work area and decides which element in it receives the focus when
 * `followWorkArea` asks for it.
 */
function StageArea({ children }: { children: ReactNode }) {
  const area = useRef<HTMLElement>(null);
  useEffect(() => {
    const { current } = area;
    if (!current) return;
    return followWorkArea(current, () => {
      // Relies on the order in the page: the first entry is taken as the panorama and the rest as
      // hotspots. An entry placed before the panorama would receive the focus in its stead.
      const [panorama, ...hotspots] = current.querySelectorAll<HTMLElement>('[data-entry]');
      const selected = hotspots.find((hotspot) => hotspot.ariaPressed === 'true');
      // The arrow keys move the selected hotspot, or else turn the panorama.
      (selected ?? panorama ?? current).focus({ preventScroll: true });
    });
  }, []);
  // The negative tabIndex lets code focus the area, as a last resort while it has no entries,
  // without adding a stop for the Tab key.
  return (
    <main ref={area} className={styles.stage} tabIndex={-1}>
      {children}
    </main>
  );
}

/**
 * Handles undo, redo, Escape and Delete for the whole page. The listener is added once and reads
 * the newest value from a ref that each render updates, so it doesn't have to be replaced after
 * every edit.
 */
function useWorkspaceKeys(value: WorkspaceValue | null, isPreviewing: boolean): void {
  const newest = useRef({ value, isPreviewing });
  newest.current = { value, isPreviewing };
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { value: workspace, isPreviewing: isBusy } = newest.current;
      const target = event.target as HTMLElement;
      // A key that a control has already handled, or that is pressed while a dialog is open, must
      // not change the tour behind it.
      if (!workspace || isBusy || event.defaultPrevented || document.querySelector('[role="dialog"]')) return;
      // Otherwise, the key that closes a menu would also clear the selection. The menu is already removed then.
      const isInMenu = event.composedPath().some((node) => node instanceof Element && node.matches('[role="menu"]'));
      // `needsKey` leaves the key to a target that uses it itself, such as Backspace in a text
      // field.
      if (isInMenu || needsKey(target, event.key)) return;
      const { selection, sceneId, placing } = workspace;
      // The step is also the name of the method to call on `tourSession`, or empty if the event is
      // no such shortcut.
      const step = undoOrRedo(event);
      if (step) tourSession[step]();
      else if (event.key === 'Escape' && (placing || selection)) {
        // The key has closed a list.
        if (target.closest('[role="combobox"]')) return;
        // Ends placing and also clears the selection, because the method of the value does both.
        workspace.setPlacing(null);
      } else if ((event.key === 'Delete' || event.key === 'Backspace') && selection && sceneId) {
        // The user would expect Delete to apply to the scene that has the focus, and not to the hotspot.
        if (target.matches('[data-entry]') && !workArea.current?.contains(target)) return;
        // Needs the scene shown as well as the selection, because the hotspot is looked up by
        // scene, kind and id. Clearing the selection afterwards keeps it from naming a removed
        // hotspot.
        workspace.edit(removeHotspot(sceneId, selection.kind, selection.id));
        workspace.select(null);
      } else return;
      // Reached only if a branch above has acted. Other keys return earlier and keep their normal
      // effect.
      event.preventDefault();
    };
    // Listens on the document in the bubbling phase, so the React handlers run first and can claim
    // a key with `preventDefault`.
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, []);
}
