/*
 * Connects the viewer with the state of the workspace. The toolbar chooses what to place, a press
 * on the panorama creates it, and the viewer reports selections and moves through the `editing`
 * callbacks, which turn them into edits of the project. Without a scene, it offers to add the
 * first ones instead. The view that visitors see first is taken from the panorama as it is turned
 * at that moment.
 */
import { ArrowLeftRight, ArrowUp, Eye, Info } from 'lucide-react';
import { type CSSProperties, useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { VrHotspotDesignKind, VrProject } from '../../../shared/vr/model.ts';
import {
  createVrIndividualHotspot,
  createVrInfoHotspot,
  createVrLinkHotspot,
  normalizeVrInitialView,
} from '../../../shared/vr/vrProjectSchema.ts';
import { VR_TEXTS } from '../../../shared/vr/vrTexts.ts';
import { addToast, Button } from '../../ui/index.ts';
import type { PanoramaController, ViewAngles } from '../viewer/panorama/panoramaController.ts';
import { TourViewer, type ViewerEditing } from '../viewer/TourViewer.tsx';
import { scenesOfType } from '../viewer/viewerTour.ts';
import { vrHotspotPlacementHint } from './placementHint.ts';
import { FirstScenes } from './scenes/FirstScenes.tsx';
import { builderAssets } from './tour/builderAssets.ts';
import { addHotspot, patchHotspot, patchScene, patchViewer } from './tour/tourEdits.ts';
import { useViewerLanguage } from './useVrTexts.ts';
import styles from './Workspace.module.css';
import { useWorkspace } from './workspaceContext.ts';

/**
 * The order here is the order of the buttons. `as const` keeps each `kind` a literal type, so that
 * it fits `setPlacing` and the keys of the texts.
 */
const TOOLS = [
  { kind: 'link', icon: ArrowUp },
  { kind: 'info', icon: Info },
  { kind: 'individual', icon: ArrowLeftRight },
] as const;
const HINT_MS = 2_500;

/** The scene that is being edited. It uses the viewer itself, so that every setting looks as it will for visitors. */
export function Stage({ onPanorama }: { onPanorama: (panorama: PanoramaController | null) => void }) {
  const { t } = useTranslation('vrBuilder');
  const language = useViewerLanguage();
  const workspace = useWorkspace();
  const { project, edit, isReadOnly, scene, sceneId, placing, setPlacing, selection, select, showScene } = workspace;
  const [initialViewSaved, setInitialViewSaved] = useState(false);
  // The hint goes away after 2.5 seconds. Saving the view again within that time doesn't restart
  // the timer, because the state is already true.
  useEffect(() => {
    if (!initialViewSaved) return;
    const timer = setTimeout(() => setInitialViewSaved(false), HINT_MS);
    return () => clearTimeout(timer);
  }, [initialViewSaved]);

  // The viewer gets the same object until one of the dependencies changes, for example not when
  // only the hint goes away. `project` is among them because `newHotspot` looks up scenes in it;
  // with an old one, it could choose a wrong target.
  const editing = useMemo(
    (): ViewerEditing => ({
      isPlacing: placing !== null,
      selectedHotspotId: selection?.id ?? null,
      onPanorama,
      onPanoramaPress(place) {
        // Without a chosen tool, a press beside the hotspots clears the selection. The same
        // happens in a read-only tour, even if a tool is still chosen.
        if (!sceneId || !placing || isReadOnly) return select(null);
        // Created before the edit, and not inside it, because its id is needed for the selection
        // below.
        const created = newHotspot(placing, place, { project, sceneId });
        edit(addHotspot(sceneId, placing, created));
        // Each choice of a tool places one hotspot. The next press on the panorama then deselects
        // it instead of adding another.
        setPlacing(null);
        select({ kind: placing, id: created.id });
      },
      onHotspotSelect: (kind, id) => select({ kind, id }),
      onHotspotMove(kind, id, place, isNudge) {
        if (!sceneId) return;
        // Steps with the same name are undone together. A held arrow key would otherwise fill the undo history.
        edit(patchHotspot(sceneId, kind, id, place), isNudge ? `${id} nudge` : '');
        // A hotspot can be moved without being selected first, so the panel and the keys follow
        // the one that was moved last.
        select({ kind, id });
      },
      onOverlayMove: (key, position) =>
        edit((current) => {
          // Read from `current` and not from `project`, so that a position changed just before is
          // kept. The spread keeps the other overlays: moving one replaces only its own key.
          const { overlayPositions } = current.settings.viewer;
          return patchViewer({ overlayPositions: { ...overlayPositions, [key]: position } })(current);
        }),
    }),
    [placing, selection, project, sceneId, isReadOnly, onPanorama, edit, select, setPlacing],
  );
  // Must stay below the hooks, which have to run in the same order with and without a scene.
  if (!scene || !sceneId) return <FirstScenes />;

  const hint = vrHotspotPlacementHint(t, {
    activeScene: scene,
    linkPlacementActive: placing === 'link',
    infoPlacementActive: placing === 'info',
    individualPlacementActive: placing === 'individual',
    initialViewSaved,
  });
  return (
    <>
      <fieldset className={styles.toolbar} disabled={isReadOnly} aria-label={t('stage.tools')}>
        {TOOLS.map(({ kind, icon }) => (
          <Button
            key={kind}
            size="sm"
            icon={icon}
            variant={placing === kind ? 'primary' : 'secondary'}
            aria-pressed={placing === kind}
            onClick={() => setPlacing(placing === kind ? null : kind)}
          >
            {VR_TEXTS[language].hotspotKinds[kind]}
          </Button>
        ))}
        <span />
        <Button
          size="sm"
          icon={Eye}
          variant="quiet"
          onClick={() => {
            const view = workspace.currentView();
            // Without a view, nothing is saved, and the hint must not say otherwise.
            if (!view) return;
            // The yaw limits of the scene are passed along, because the start view depends on how
            // far visitors may turn.
            edit(patchScene(sceneId, { initialView: normalizeVrInitialView(view, scene.viewLimits.yaw) }));
            setInitialViewSaved(true);
          }}
        >
          {t('stage.saveView')}
        </Button>
      </fieldset>
      <div className={styles.view}>
        <TourViewer
          tour={project}
          assets={builderAssets}
          language={language}
          sceneId={sceneId}
          onSceneChange={showScene}
          submitLead={async () => {
            addToast({ message: t('preview.nothingSent') });
          }}
          editing={editing}
        />
        {hint && (
          <p className={styles.hint} role="status" style={{ '--tone': hint.tone } as CSSProperties}>
            {hint.text}
          </p>
        )}
      </div>
    </>
  );
}

/** If there is only one possible target, the new hotspot gets it right away. */
function newHotspot(kind: VrHotspotDesignKind, place: ViewAngles, { project, sceneId }: ShownScene) {
  if (kind === 'info') return createVrInfoHotspot(place);
  const scene = memberOf(project.scenes, sceneId);
  if (kind === 'individual') {
    return createVrIndividualHotspot({ ...place, individualOptionId: onlyOne(scene?.individualOptions ?? []) });
  }
  // A scene can't be its own target. With B and C as the others and a link to B, only C is left,
  // so C is chosen. With no link yet, both are possible and the target stays null. If B is the
  // only other scene, it is chosen even when it is linked already.
  const others = scenesOfType(project, scene?.typeId ?? null).filter(({ id }) => id !== sceneId);
  const notLinkedYet = others.filter(({ id }) => !scene?.linkHotspots.some(({ target }) => target === id));
  return createVrLinkHotspot({ ...place, target: onlyOne(notLinkedYet) ?? onlyOne(others) });
}

interface ShownScene {
  project: VrProject;
  sceneId: string;
}

function onlyOne(choices: readonly { id: string }[]): string | null {
  // None, several or an empty id give null, which leaves the choice to the user.
  return (choices.length === 1 && choices[0]?.id) || null;
}
