/*
 * Manages the floor plans of the current type and the places of scenes on them. The panel lists
 * the plans, and Plan draws each picture with a button for every scene of that type that lies on
 * it. Positions are fractions of the plan's size, so they hold at whatever size it is shown. While
 * a marker is dragged, its position lives in local state and reaches the project through edit on
 * release.
 */
import { ImagePlus, Plus, Trash2 } from 'lucide-react';
import { type MouseEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { nameWithoutExtension } from '../../../../shared/records/texts.ts';
import type { VrFloorplan } from '../../../../shared/vr/model.ts';
import { createId } from '../../../../shared/vr/values.ts';
import { chooseFiles } from '../../../bridge/index.ts';
import { Button, IconButton, ignoreDoubleClick, TextField } from '../../../ui/index.ts';
import { useVrAssetUrl } from '../../viewer/assets.tsx';
import { scenesOfType } from '../../viewer/viewerTour.ts';
import { ScaleField, Section } from '../fields.tsx';
import { chooseMedia, importMedia, PICTURES } from '../tour/importFiles.ts';
import { initialViewOf, patchScene, placeSceneOnFloorplan, removeFloorplan } from '../tour/tourEdits.ts';
import { useWorkspace } from '../workspaceContext.ts';
import planStyles from './FloorplanPanel.module.css';
import styles from './SettingsPanel.module.css';

/**
 * Degrees in one radian. Headings are stored in radians and shown in whole degrees: a quarter
 * turn, Math.PI / 2, shows as 90.
 */
const DEGREES = 180 / Math.PI;
/**
 * Measured in a straight line from the press: 2 px across and 3 px down is about 3.6, still a
 * click, while 3 px each way is about 4.2 and starts a drag.
 */
const DRAG_THRESHOLD_PX = 4;
const HEADING = { min: -180, max: 180, step: 1 };

export function FloorplanPanel() {
  const { t } = useTranslation('vrBuilder');
  const { project, edit, typeId } = useWorkspace();
  const [isBusy, setBusy] = useState(false);
  const floorplans = project.floorplans.filter((plan) => plan.typeId === typeId);

  // The pictures are imported side by side, but Promise.all keeps the order in which they were
  // chosen. One edit then adds all the plans together.
  const add = async () => {
    setBusy(true);
    const files = await chooseFiles(PICTURES);
    const imported = await Promise.all(files.map((file) => importMedia('floorplan', file)));
    setBusy(false);
    // A picture that gave no media is left out, and the others are still added.
    const added = imported.flatMap((plan): VrFloorplan[] => {
      if (!plan) return [];
      const name = nameWithoutExtension(plan.fileName);
      return [{ id: createId('vr_floorplan'), name, typeId, image: imageOf(plan) }];
    });
    // Also reached when no file was chosen. The project then gets no edit.
    if (added.length === 0) return;
    edit((current) => {
      // The user may have opened another tour before the last plan was ready.
      return current.id === project.id ? { ...current, floorplans: [...current.floorplans, ...added] } : current;
    });
  };

  // The change is shallow, so an image is replaced as a whole. An id that no plan has leaves the
  // plans as they are.
  const patch = (id: string, change: Partial<VrFloorplan>, name = '') =>
    edit(
      (current) => ({
        ...current,
        floorplans: current.floorplans.map((plan) => (plan.id === id ? { ...plan, ...change } : plan)),
      }),
      name,
    );
  /** Keeps the places of the scenes. */
  const replaceImage = async (id: string) => {
    // The plan is looked up by id only after the choice, so one that was deleted meanwhile doesn't
    // come back.
    const chosen = await chooseMedia('floorplan');
    if (chosen) patch(id, { image: imageOf(chosen) });
  };

  return (
    <>
      <p className={styles.note}>{t('floorplans.note')}</p>
      {floorplans.map((floorplan) => (
        <Section key={floorplan.id}>
          <div className={styles.row}>
            <TextField
              aria-label={t('floorplans.name')}
              value={floorplan.name}
              onChange={(name) => patch(floorplan.id, { name }, `plan ${floorplan.id}`)}
            />
            <IconButton
              icon={ImagePlus}
              size="sm"
              label={t('floorplans.replace', { name: floorplan.name })}
              onClick={() => void replaceImage(floorplan.id)}
            />
            <IconButton
              icon={Trash2}
              size="sm"
              label={t('floorplans.delete', { name: floorplan.name })}
              onClick={ignoreDoubleClick(() => edit(removeFloorplan(floorplan.id)))}
            />
          </div>
          <Plan floorplan={floorplan} />
        </Section>
      ))}
      <Section>
        <Button size="sm" icon={Plus} busy={isBusy} onClick={() => void add()}>
          {t('floorplans.add')}
        </Button>
      </Section>
    </>
  );
}

/**
 * Picks the fields that a plan stores out of the imported asset, and leaves the rest behind.
 */
function imageOf({ asset }: NonNullable<Awaited<ReturnType<typeof importMedia>>>): VrFloorplan['image'] {
  const { assetId, fileName, width, height, mimeType, ext, extension } = asset;
  // Empty values are left out instead of being stored as undefined. `extension` goes along only if
  // `ext` is set.
  return { assetId, fileName, width, height, ...(mimeType && { mimeType }), ...(ext && { ext, extension }) };
}

/** A click places the current scene on the plan. The markers of all scenes can be dragged. */
function Plan({ floorplan }: { floorplan: VrFloorplan }) {
  const { t } = useTranslation('vrBuilder');
  const { project, edit, isReadOnly, typeId, sceneId, scene, showScene } = useWorkspace();
  const url = useVrAssetUrl(floorplan.image);
  // The marker being dragged and its present position. Null means that a press still counts as a
  // click.
  const [dragged, setDragged] = useState<{ id: string; x: number; y: number } | null>(null);
  // A ref, because noting the start of a press needs no new render.
  const pressed = useRef({ x: 0, y: 0 });
  const entries = scenesOfType(project, typeId).filter(
    (entry) => entry.scene.floorplanPos?.floorplanId === floorplan.id,
  );
  // Null if the current scene has no place or lies on another plan. This decides whether the
  // heading controls or the button for placing the scene appear below.
  const place = scene?.floorplanPos?.floorplanId === floorplan.id ? scene.floorplanPos : null;

  // Turns a pointer position into fractions of the plan: 150 px from the left of a plan 600 px
  // wide gives x 0.25. Outside the plan the result is below 0 or above 1.
  const pointOf = (event: MouseEvent, plan: Element) => {
    const { left, top, width, height } = plan.getBoundingClientRect();
    return { x: (event.clientX - left) / width, y: (event.clientY - top) / height };
  };
  const put = (id: string, point: { x: number; y: number }) =>
    edit((current) => placeSceneOnFloorplan(current, id, floorplan.id, point));

  return (
    <>
      {/* biome-ignore lint/a11y: the buttons below the plan do the same with the keyboard */}
      <div
        className={planStyles.plan}
        // Not `onPointerUp`: turning the panorama often ends over the plan, and would move the scene there.
        onClick={(event) => {
          // With the picture loaded, it is the first child. Clicks on a marker also bubble up to
          // here, and must not move the current scene.
          if (event.target !== event.currentTarget.firstElementChild || !sceneId || isReadOnly) return;
          put(sceneId, pointOf(event, event.currentTarget));
        }}
      >
        {url && <img src={url} alt={floorplan.name} draggable={false} />}
        {entries.map((entry) => {
          // The dragged marker follows the pointer, as the project still has its old position.
          const position = dragged?.id === entry.id ? dragged : entry.scene.floorplanPos;
          if (!position) return null;
          const isCurrent = entry.id === sceneId;
          return (
            <button
              key={entry.id}
              type="button"
              aria-label={entry.scene.name}
              title={entry.scene.name}
              aria-current={isCurrent || undefined}
              style={{ left: `${position.x * 100}%`, top: `${position.y * 100}%` }}
              onClick={() => showScene(entry.id)}
              onPointerDown={(event) => {
                // Keeps the moves coming to this button when the pointer gets ahead of it.
                event.currentTarget.setPointerCapture(event.pointerId);
                pressed.current = { x: event.clientX, y: event.clientY };
              }}
              onPointerMove={(event) => {
                const plan = event.currentTarget.parentElement;
                // The value is 1 while the main button alone is held, so mere hovering moves
                // nothing.
                if (event.buttons !== 1 || !plan || isReadOnly) return;
                // The mouse often moves a little during a click, which only opens the scene.
                const distance = Math.hypot(event.clientX - pressed.current.x, event.clientY - pressed.current.y);
                // Once a drag has begun, the threshold no longer applies, so the marker can be
                // brought back close to its start.
                if (!dragged && distance < DRAG_THRESHOLD_PX) return;
                setDragged({ id: entry.id, ...pointOf(event, plan) });
              }}
              onPointerUp={() => {
                // A press that stayed a click has nothing to store. A drag is written once, here,
                // and not for each move.
                if (dragged) put(dragged.id, dragged);
                setDragged(null);
              }}
            >
              {isCurrent && scene && place && (
                <i style={{ rotate: `${place.headingOffset + initialViewOf(scene).yaw}rad` }} />
              )}
            </button>
          );
        })}
      </div>
      {place && sceneId ? (
        <>
          <ScaleField
            label={t('floorplans.heading')}
            scale={HEADING}
            value={Math.round(place.headingOffset * DEGREES)}
            onChange={(degrees) =>
              edit(
                (current) =>
                  placeSceneOnFloorplan(current, sceneId, floorplan.id, { headingOffset: degrees / DEGREES }),
                'heading',
              )
            }
          />
          <Button size="sm" onClick={() => edit(patchScene(sceneId, { floorplanPos: null }))}>
            {t('floorplans.takeAway', { name: scene?.name })}
          </Button>
        </>
      ) : (
        sceneId && (
          <Button size="sm" onClick={() => put(sceneId, { x: 0.5, y: 0.5 })}>
            {t('floorplans.place', { name: scene?.name })}
          </Button>
        )
      )}
    </>
  );
}
