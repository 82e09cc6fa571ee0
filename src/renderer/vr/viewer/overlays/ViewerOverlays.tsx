/*
 * Decides which elements lie over the panorama and connects them to the tour, the current scene
 * and the visitor's option choice. Almost everything is derived again on each render from the
 * props; only the rotation switch and the closed notice are local state. Clicks leave through
 * callbacks such as onChoice and onScene, and the result returns as new props. Each element passes
 * through `place`, which wraps it in an Overlay with its configured position and the shift that
 * useOptionShifts measured.
 */
import { type RefObject, useEffect, useState } from 'react';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import type {
  VrGlobalOptionSetRole,
  VrOverlayKey,
  VrOverlayPosition,
  VrProjectFormConfig,
} from '../../../../shared/vr/model.ts';
import type { PanoramaController } from '../panorama/panoramaController.ts';
import styles from '../TourViewer.module.css';
import type { ViewerTexts } from '../viewerTexts.ts';
import {
  buildVrSceneMenuItems,
  type OptionChoice,
  scenesOfType,
  shownGroupSetId,
  startSceneOfType,
  type ViewerTour,
} from '../viewerTour.ts';
import { Minimap } from './Minimap.tsx';
import { isNoticeShown, Notice } from './Notice.tsx';
import { OptionButtons } from './OptionButtons.tsx';
import { Overlay } from './Overlay.tsx';
import { useOptionShifts } from './optionShifts.ts';
import { TourMenu } from './TourMenu.tsx';
import { ViewControls } from './ViewControls.tsx';

export interface ViewerOverlaysProps {
  /**
   * The element in which useOptionShifts looks for the overlays and measures them.
   */
  stage: RefObject<HTMLElement | null>;
  panorama: PanoramaController;
  tour: ViewerTour;
  sceneId: string | null;
  choice: OptionChoice;
  texts: ViewerTexts;
  /**
   * While true, rotation stands still and all option sets get a button, even those without images.
   */
  isEditing: boolean;
  onOverlayMove: ((key: VrOverlayKey, position: VrOverlayPosition) => void) | undefined;
  onChoice: (choice: OptionChoice) => void;
  onScene: (sceneId: string) => void;
  isMuted: boolean;
  onMute: (isMuted: boolean) => void;
  leadForm: VrProjectFormConfig;
  onLead: (() => void) | null;
  /** Null if the browser doesn't support it. */
  onFullscreen: (() => void) | null;
}

/** All elements over the panorama, at the positions that the tour defines. */
export function ViewerOverlays(props: ViewerOverlaysProps) {
  const { panorama, tour, sceneId, choice, texts, isEditing, onOverlayMove, onChoice, onScene, leadForm, onLead } =
    props;
  const { viewer } = tour.settings;
  const { design, overlayPositions: positions } = viewer;
  const { globalOptionSets: sets, notice, menu } = tour;
  const shifts = useOptionShifts(props.stage, positions);
  // Stays undefined if no scene is open or the id isn't in the tour. The code below must cope with
  // both.
  const scene = sceneId === null ? undefined : memberOf(tour.scenes, sceneId);
  // The type follows from the open scene and is not stored, so it changes together with the scene.
  // Without a scene, the first type counts, or null if the tour has none.
  const typeId = scene?.typeId ?? tour.types[0]?.id ?? null;
  const entries = scenesOfType(tour, typeId);
  // Starts with the tour's setting; afterwards the rotation button switches it.
  const [isRotating, setRotating] = useState(viewer.autorotate);
  // Holds the closed notice object itself, not a flag. The comparison is by identity, so a
  // different notice object appears even after an earlier one was closed.
  const [closedNotice, setClosedNotice] = useState<unknown>(null);

  // A changed setting replaces whatever the visitor chose with the button.
  useEffect(() => setRotating(viewer.autorotate), [viewer.autorotate]);
  useEffect(() => {
    // Don't rotate while the author is editing: hotspots could not be placed.
    panorama.setAutorotate(isRotating && !isEditing ? viewer.autorotateSpeed : 0);
  }, [panorama, isRotating, isEditing, viewer.autorotateSpeed]);

  // Undefined without a scene, so that no group button is shown as active.
  const groupId = scene && shownGroupSetId(scene, sets, choice);
  // Visitors could never press the button of an option set for which this type has no panoramas.
  const isUsed = (id: string) =>
    [groupId, ...choice.toggleSetIds].includes(id) ||
    entries.some(({ scene: { images } }) => memberOf(images, id)?.assetId);
  // Outside editing, a set stays if it is chosen now or if at least one scene of the current type
  // has an image for it. The test covers the whole type, so buttons don't come and go between its
  // scenes for lack of images.
  const setsOf = (role: VrGlobalOptionSetRole) =>
    sets.filter((set) => set.role === role && (isEditing || isUsed(set.id)));
  // Looks at the current scene only, so a button can be shown and still count as empty here.
  // Without a scene, every set is empty.
  const isEmpty = (id: string) => !scene || !memberOf(scene.images, id)?.assetId;
  // A single group set leaves nothing to choose, so at least two are needed. One toggle is enough,
  // since it can be switched on and off.
  const groupButtons = setsOf('group').length > 1 && (
    <OptionButtons
      sets={setsOf('group')}
      design={design.groupButtons}
      label={texts.options}
      isActive={(id) => id === groupId}
      isEmpty={isEmpty}
      // Switches all toggles off, because they would hide the chosen option set.
      onPress={(id) => onChoice({ groupSetId: id, toggleSetIds: [] })}
    />
  );
  const toggleButtons = setsOf('toggle').length > 0 && (
    <OptionButtons
      sets={setsOf('toggle')}
      design={design.toggleButtons}
      label={texts.options}
      isActive={(id) => choice.toggleSetIds.includes(id)}
      isEmpty={isEmpty}
      onPress={(id) => {
        // With toggles [a, b], pressing b leaves [a], which is shorter, so b was on and [a] is the
        // new choice. Pressing c removes nothing, so c was off and the result is [a, b, c].
        const others = choice.toggleSetIds.filter((other) => other !== id);
        const isOn = others.length < choice.toggleSetIds.length;
        // The group set is kept, and a newly switched on toggle goes to the end of the list.
        onChoice({ ...choice, toggleSetIds: isOn ? others : [...others, id] });
      }}
    />
  );
  const { globalGroupButtons, globalToggleButtons } = positions;
  // In new tours, both groups of buttons have the same position. They are then shown below each other.
  const isOneStack = globalGroupButtons.x === globalToggleButtons.x && globalGroupButtons.y === globalToggleButtons.y;

  // The plan on which the scene is placed comes first, then the first plan of the type. If neither
  // exists, there is no minimap.
  const floorplan =
    tour.floorplans.find(({ id }) => id === scene?.floorplanPos?.floorplanId) ??
    tour.floorplans.find((plan) => plan.typeId === typeId);
  const hasSound = Boolean(scene?.audioAsset?.assetId);
  const onFullscreen = viewer.showFullscreen ? props.onFullscreen : null;
  // Without this check, an empty controls overlay would remain when all its buttons are off.
  const hasControls = viewer.showViewControls || onFullscreen || hasSound;
  // Falsy content creates no Overlay at all, so conditions can be passed directly. The key selects
  // both position and shift; shifts exist only for the option buttons and are undefined for other
  // elements. When both groups form one stack, it takes the key of the group buttons, and the
  // toggle overlay is left out.
  const place = (key: VrOverlayKey, content: React.ReactNode) =>
    content && (
      <Overlay key={key} overlayKey={key} position={positions[key]} shift={shifts[key]} onMove={onOverlayMove}>
        {content}
      </Overlay>
    );

  return (
    <>
      {place(
        'viewControls',
        hasControls && (
          <ViewControls
            panorama={panorama}
            design={design.controls}
            texts={texts}
            isRotating={isRotating}
            onRotate={() => setRotating(!isRotating)}
            onFullscreen={onFullscreen}
            sound={hasSound ? { isMuted: props.isMuted, onMute: props.onMute } : null}
            showMoves={viewer.showViewControls}
          />
        ),
      )}
      {place(
        'globalGroupButtons',
        isOneStack
          ? (groupButtons || toggleButtons) && (
              <div className={styles.stack}>
                {toggleButtons}
                {groupButtons}
              </div>
            )
          : groupButtons,
      )}
      {place('globalToggleButtons', !isOneStack && toggleButtons)}
      {place(
        'minimap',
        viewer.minimapEnabled && floorplan && (
          <Minimap
            panorama={panorama}
            floorplan={floorplan}
            entries={entries.filter((entry) => entry.scene.floorplanPos?.floorplanId === floorplan.id)}
            currentId={sceneId ?? ''}
            design={design.minimap}
            label={texts.map}
            onOpen={onScene}
          />
        ),
      )}
      {place(
        'leadFab',
        leadForm.enabled && onLead && (
          <button
            type="button"
            className={styles.lead}
            style={{ background: leadForm.fabBackgroundColor, color: leadForm.fabTextColor }}
            onClick={onLead}
          >
            {leadForm.title}
          </button>
        ),
      )}
      {place(
        'menu',
        menu.enabled && (
          <TourMenu
            title={viewer.viewerTitle}
            menu={menu}
            design={design.menu}
            position={positions.menu}
            // Hide types that have no scenes yet.
            types={tour.types.filter(({ id }) => startSceneOfType(tour, id) !== null)}
            typeId={typeId}
            scenes={buildVrSceneMenuItems(entries, sets, choice, texts.scene)}
            sceneId={sceneId}
            texts={texts}
            onType={(id) => {
              // Opening a type means opening its start scene; typeId then follows from that scene.
              // Types without one are already filtered out above, and the check covers the null
              // that the function can return.
              const start = startSceneOfType(tour, id);
              if (start) onScene(start);
            }}
            onScene={onScene}
          />
        ),
      )}
      {/* Last, so that a wide menu doesn't cover it. Visitors can close it. */}
      {place(
        'notice',
        isNoticeShown(notice) && closedNotice !== notice && (
          <Notice
            notice={notice}
            design={design.notice}
            closeLabel={texts.close}
            onClose={() => setClosedNotice(notice)}
          />
        ),
      )}
    </>
  );
}
