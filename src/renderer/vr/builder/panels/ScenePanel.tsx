import { ArrowLeftToLine, ArrowRightToLine, Plus, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { freeNumberedName } from '../../../../shared/records/texts.ts';
import {
  createVrIndividualOption,
  getBaseGlobalSetId,
  getDefaultSetId,
  normalizeVrInitialView,
  VR_MAX_INDIVIDUAL_OPTIONS,
  type VrIndividualOption,
  type VrSceneYawLimits,
} from '../../../../shared/vr/vrProjectSchema.ts';
import { Button, IconButton, ignoreDoubleClick, TextField } from '../../../ui/index.ts';
import { ScaleField, Section, SwitchField } from '../fields.tsx';
import {
  initialViewOf,
  patchScene,
  patchYawLimits,
  setSceneImage,
  setYawLimit,
  updateScene,
} from '../tour/tourEdits.ts';
import { useWorkspace } from '../workspaceContext.ts';
import { ImageRow } from './ImageRow.tsx';
import { MediaRow } from './MediaRow.tsx';
import styles from './SettingsPanel.module.css';
import { useAddedField } from './useAddedField.ts';

const DEGREES = 180 / Math.PI;
const ANGLE = { min: -180, max: 180, step: 1 };
const PITCH = { min: -90, max: 90, step: 1 };
const FOV = { min: 30, max: 110, step: 1 };

export function ScenePanel() {
  const { t } = useTranslation(['vrBuilder', 'common']);
  const { project, edit, sceneId, scene, currentView, lookAt } = useWorkspace();
  const [optionNameRef, focusNextOption] = useAddedField();
  if (!scene || !sceneId) return <p className={styles.note}>{t('scene.none')}</p>;
  const { viewLimits, individualOptions } = scene;
  const initialView = initialViewOf(scene);
  const limits = viewLimits.yaw;
  const sets = project.globalOptionSets;
  const baseId = getBaseGlobalSetId(sets);
  /** Without the panorama of this set, the scene could be empty. */
  const requiredSetId = memberOf(scene.images, baseId) ? baseId : getDefaultSetId(scene, sets);

  const setView = (patch: Partial<typeof initialView>) => {
    const next = normalizeVrInitialView({ ...initialView, ...patch }, limits);
    edit(patchScene(sceneId, { initialView: next }), `${sceneId} initialView`);
    lookAt(next);
  };
  const setLimits = (patch: Partial<VrSceneYawLimits>) => edit(patchYawLimits(sceneId, patch));
  const setLimitHere = (side: 'leftYaw' | 'rightYaw') => {
    const view = currentView();
    if (view) edit(setYawLimit(sceneId, side, view.yaw));
  };
  // Starts from the current options, because the user may edit others while a panorama is being imported.
  const setOptions = (change: (options: readonly VrIndividualOption[]) => VrIndividualOption[], name?: string) =>
    edit(
      updateScene(sceneId, (current) => ({ ...current, individualOptions: change(current.individualOptions) })),
      name,
    );
  const patchOption = (id: string, patch: Partial<VrIndividualOption>, name?: string) =>
    setOptions((options) => options.map((option) => (option.id === id ? { ...option, ...patch } : option)), name);

  return (
    <>
      <Section>
        <TextField
          label={t('scenes.name')}
          value={scene.name}
          onChange={(name) => edit(patchScene(sceneId, { name }), `${sceneId} name`)}
        />
      </Section>
      <Section title={t('scene.images')}>
        {sets.map((set) => (
          <ImageRow
            // A file that is still being added to another scene must not block this one.
            key={`${sceneId} ${set.id}`}
            name={set.name}
            image={memberOf(scene.images, set.id)}
            canRemove={set.id !== requiredSetId}
            onChange={(image) => edit(setSceneImage(sceneId, set.id, image))}
          />
        ))}
      </Section>
      <Section title={t('scene.initialView')}>
        <p className={styles.note}>{t('scene.initialViewNote')}</p>
        <ScaleField
          label={t('scene.yaw')}
          scale={ANGLE}
          value={Math.round(initialView.yaw * DEGREES)}
          onChange={(yaw) => setView({ yaw: yaw / DEGREES })}
        />
        <ScaleField
          label={t('scene.pitch')}
          scale={PITCH}
          value={Math.round(-initialView.pitch * DEGREES)}
          onChange={(pitch) => setView({ pitch: -pitch / DEGREES })}
        />
        <ScaleField
          label={t('scene.fov')}
          scale={FOV}
          value={Math.round(initialView.fov * DEGREES)}
          onChange={(fov) => setView({ fov: fov / DEGREES })}
        />
      </Section>
      <Section title={t('scene.limits')}>
        <p className={styles.note}>{t('scene.limitsNote')}</p>
        <div className={styles.row} data-even>
          <Button size="sm" icon={ArrowLeftToLine} onClick={() => setLimitHere('leftYaw')}>
            {t('scene.setLeft')}
          </Button>
          <Button size="sm" icon={ArrowRightToLine} onClick={() => setLimitHere('rightYaw')}>
            {t('scene.setRight')}
          </Button>
        </div>
        <p className={styles.note}>
          {t('scene.limitValues', { left: degreesOf(limits.leftYaw), right: degreesOf(limits.rightYaw) })}
        </p>
        <SwitchField
          label={t('scene.limitsOn')}
          value={limits.enabled}
          disabled={limits.leftYaw === null || limits.rightYaw === null}
          onChange={(enabled) => setLimits({ enabled })}
        />
      </Section>
      <Section title={t('scene.nadirPatch')}>
        <p className={styles.note}>{t('scene.nadirPatchNote')}</p>
        <MediaRow
          key={sceneId}
          kind="image"
          media={scene.nadirPatch}
          onChange={(nadirPatch) => edit(patchScene(sceneId, { nadirPatch }))}
        />
      </Section>
      <Section title={t('scene.sound')}>
        <p className={styles.note}>{t('scene.soundNote')}</p>
        <MediaRow
          key={sceneId}
          kind="audio"
          media={scene.audioAsset}
          onChange={(audioAsset) => edit(patchScene(sceneId, { audioAsset }))}
        />
      </Section>
      <Section title={t('scene.options')}>
        <p className={styles.note}>{t('scene.optionsNote')}</p>
        {individualOptions.map((option) => (
          <div key={option.id}>
            <ImageRow name={option.name} image={option.image} onChange={(image) => patchOption(option.id, { image })} />
            <div className={styles.row}>
              <TextField
                ref={optionNameRef}
                aria-label={t('scene.optionName')}
                value={option.name}
                onChange={(name) => patchOption(option.id, { name }, `option ${option.id}`)}
              />
              <IconButton
                icon={Trash2}
                size="sm"
                label={t('scene.removeOption', { name: option.name })}
                onClick={ignoreDoubleClick(() => setOptions((options) => options.filter(({ id }) => id !== option.id)))}
              />
            </div>
          </div>
        ))}
        {individualOptions.length < VR_MAX_INDIVIDUAL_OPTIONS && (
          <Button
            size="sm"
            icon={Plus}
            onClick={() => {
              focusNextOption();
              const taken = individualOptions.map((option) => option.name);
              const name = freeNumberedName((number) => t('options.newName', { number }), taken);
              setOptions((options) => [...options, createVrIndividualOption({ name })]);
            }}
          >
            {t('scene.addOption')}
          </Button>
        )}
      </Section>
    </>
  );
}

function degreesOf(angle: number | null): string {
  return angle === null ? '–' : `${Math.round(angle * DEGREES)}°`;
}
