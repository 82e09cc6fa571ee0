/*
 * Edits the hotspot that is selected in the current scene. The panel looks it up by the kind and
 * id of the selection, then shows the fields for its kind above those that all kinds share: label,
 * rotation, design and deletion. The parts for each kind receive the hotspot and a patch function
 * and keep no copy of it, so their changes go through edit into the project.
 */
import { RotateCcw, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type {
  VrHotspotDesignKind,
  VrIndividualHotspot,
  VrInfoHotspot,
  VrLinkHotspot,
} from '../../../../shared/vr/model.ts';
import {
  hasVrHotspotInstanceDesignOverrides,
  resolveVrHotspotDesignSettings,
} from '../../../../shared/vr/viewer/hotspotDesign.ts';
import { VR_HOTSPOT_INSTANCE_DESIGN_FIELDS, VR_ROTATION_STEP_DEG } from '../../../../shared/vr/vrProjectSchema.ts';
import { Button, Select, TextField } from '../../../ui/index.ts';
import { optionOf, scenesOfType, targetOf } from '../../viewer/viewerTour.ts';
import { ChoiceField, ScaleField, Section, SwitchField } from '../fields.tsx';
import { type HotspotsByKind, hotspotsOf, patchHotspot, removeHotspot } from '../tour/tourEdits.ts';
import { useVrTexts } from '../useVrTexts.ts';
import { useWorkspace } from '../workspaceContext.ts';
import { DesignFields, HOTSPOT_DESIGN_FIELDS } from './DesignFields.tsx';
import { MediaRow } from './MediaRow.tsx';
import { RichTextField } from './RichTextField.tsx';
import styles from './SettingsPanel.module.css';

/**
 * Ends one step before 360, as a full turn looks the same as 0. With a step of 15, for example,
 * the last value would be 345.
 */
const ROTATION = { min: 0, max: 360 - VR_ROTATION_STEP_DEG, step: VR_ROTATION_STEP_DEG };

/** The settings of the selected hotspot. */
export function HotspotPanel() {
  const { t } = useTranslation(['vrBuilder', 'common']);
  const { project, edit, scene, sceneId, selection, select } = useWorkspace();
  // A selection can outlive its hotspot, since it holds only a kind and an id. The lookup then
  // finds nothing, and the panel shows a note instead of fields.
  const hotspot = scene && selection && hotspotsOf(scene, selection.kind).find(({ id }) => id === selection.id);
  if (!hotspot || !selection || !sceneId) return <p className={styles.note}>{t('hotspot.gone')}</p>;
  // TypeScript doesn't link this kind to the type of the hotspot, hence the casts below. They hold
  // because the hotspot was looked up in the list of this same kind.
  const { kind, id } = selection;

  // The name includes the id, so the same field of two hotspots gets two names, such as "a label"
  // and "b label". An empty name stays empty and gets no id.
  const patch = (change: Partial<HotspotsByKind[VrHotspotDesignKind]>, name = '') =>
    edit(patchHotspot(sceneId, kind, id, change), name && `${id} ${name}`);
  // The tour's design for this kind and the hotspot's own values are resolved together, and the
  // controls show the result. Their changes are written to the hotspot alone, so the tour's design
  // stays as it is. The reset sets each of the instance fields to undefined.
  const design = resolveVrHotspotDesignSettings(project.settings.viewer.design.hotspots[kind], hotspot, kind);
  return (
    <>
      {kind === 'link' && <LinkFields hotspot={hotspot as VrLinkHotspot} patch={patch} />}
      {/* With a key, a video that is still being added to another hotspot doesn't block this one. */}
      {kind === 'info' && <InfoFields key={id} hotspot={hotspot as VrInfoHotspot} patch={patch} />}
      {kind === 'individual' && <OptionFields hotspot={hotspot as VrIndividualHotspot} patch={patch} />}
      <Section>
        <SwitchField
          label={t('hotspot.showLabel')}
          value={hotspot.showLabel}
          onChange={(showLabel) => patch({ showLabel })}
        />
        <ScaleField
          label={t('hotspot.rotation')}
          scale={ROTATION}
          value={hotspot.rotationDeg}
          onChange={(rotationDeg) => patch({ rotationDeg }, 'rotation')}
        />
      </Section>
      <Section title={t('hotspot.design')}>
        <p className={styles.note}>{t('hotspot.designNote')}</p>
        <DesignFields
          fields={HOTSPOT_DESIGN_FIELDS[kind]}
          values={design}
          onChange={(field, value) => patch({ [field]: value }, field)}
        />
        {hasVrHotspotInstanceDesignOverrides(hotspot) && (
          <Button
            size="sm"
            icon={RotateCcw}
            onClick={() =>
              patch(Object.fromEntries(VR_HOTSPOT_INSTANCE_DESIGN_FIELDS.map((field) => [field, undefined])))
            }
          >
            {t('hotspot.resetDesign')}
          </Button>
        )}
      </Section>
      <Section>
        <Button
          icon={Trash2}
          onClick={() => {
            edit(removeHotspot(sceneId, kind, id));
            // The selection would otherwise still name the deleted hotspot, and the lookup above
            // would find nothing.
            select(null);
          }}
        >
          {t('hotspot.delete')}
        </Button>
      </Section>
    </>
  );
}

/**
 * What each kind's fields need. `patch` takes only the properties that change, and already knows
 * the scene, kind and id.
 */
interface FieldsProps<Hotspot> {
  hotspot: Hotspot;
  patch: (change: Partial<Hotspot>, name?: string) => void;
}

function LinkFields({ hotspot, patch }: FieldsProps<VrLinkHotspot>) {
  const { t } = useTranslation('vrBuilder');
  const { project, sceneId, scene, showScene } = useWorkspace();
  // Offers the scenes of the same type as the current one, without the current scene itself, so a
  // link can't be made to lead back to where it is.
  const targets = scenesOfType(project, scene?.typeId ?? null).filter(({ id }) => id !== sceneId);
  // An id may be set and still lead nowhere. The error therefore depends on targetOf, while the
  // button that opens the target needs only the id.
  const { target } = hotspot;
  return (
    <Section>
      <Select
        label={t('hotspot.target')}
        placeholder={t('hotspot.chooseTarget')}
        clearable
        allowDeselect={false}
        data={targets.map(({ id, scene: { name } }) => ({ value: id, label: name }))}
        value={target}
        onChange={(next) => patch({ target: next })}
        error={!targetOf(project, hotspot) && t('hotspot.hiddenLink')}
      />
      {target && (
        <Button size="sm" onClick={() => showScene(target)}>
          {t('hotspot.openTarget')}
        </Button>
      )}
      <TextField
        label={t('hotspot.label')}
        hint={t('hotspot.labelHint')}
        value={hotspot.label}
        onChange={(label) => patch({ label }, 'label')}
      />
      <ChoiceField
        label={t('hotspot.icon')}
        choices={useVrTexts().linkIcons}
        value={hotspot.icon}
        onChange={(icon) => patch({ icon })}
      />
      <SwitchField
        label={t('hotspot.photoPreview')}
        value={hotspot.photoPreview}
        onChange={(photoPreview) => patch({ photoPreview })}
      />
    </Section>
  );
}

/**
 * Each media type has its own property on the hotspot, named like the type: with 'video', the row
 * reads hotspot.video and sends { video: media }. A switch of the type sends mediaType alone, and
 * no change to the files.
 */
function InfoFields({ hotspot, patch }: FieldsProps<VrInfoHotspot>) {
  const { t } = useTranslation('vrBuilder');
  const texts = useVrTexts();
  const { isReadOnly } = useWorkspace();
  // 'text' has no file. The check below hides the media row for it, and also narrows the type to
  // the names that can index the hotspot.
  const { mediaType } = hotspot;
  return (
    <Section>
      <TextField label={t('hotspot.infoTitle')} value={hotspot.title} onChange={(title) => patch({ title }, 'title')} />
      <RichTextField
        label={t('hotspot.description')}
        html={hotspot.description}
        disabled={isReadOnly}
        onChange={(description) => patch({ description }, 'description')}
      />
      <ChoiceField
        label={t('hotspot.mediaType')}
        choices={texts.infoMediaTypes}
        value={mediaType}
        onChange={(next) => patch({ mediaType: next })}
      />
      {mediaType !== 'text' && (
        <MediaRow kind={mediaType} media={hotspot[mediaType]} onChange={(media) => patch({ [mediaType]: media })} />
      )}
      <ChoiceField
        label={t('hotspot.icon')}
        choices={texts.infoIcons}
        value={hotspot.iconStyle}
        onChange={(iconStyle) => patch({ iconStyle })}
      />
    </Section>
  );
}

function OptionFields({ hotspot, patch }: FieldsProps<VrIndividualHotspot>) {
  const { t } = useTranslation('vrBuilder');
  // The options belong to the scene, not to the project. The error shows both when no option
  // matches and when the matching one has no image. An empty list also gets a note below the
  // field.
  const { scene } = useWorkspace();
  return (
    <Section>
      <Select
        label={t('hotspot.option')}
        placeholder={t('hotspot.chooseOption')}
        clearable
        allowDeselect={false}
        data={scene?.individualOptions.map(({ id, name }) => ({ value: id, label: name })) ?? []}
        nothingFoundMessage={t('hotspot.noOptions')}
        value={hotspot.individualOptionId}
        onChange={(individualOptionId) => patch({ individualOptionId })}
        error={scene && !optionOf(scene, hotspot)?.image && t('hotspot.hiddenOption')}
      />
      {scene?.individualOptions.length === 0 && <p className={styles.note}>{t('hotspot.noOptions')}</p>}
      <TextField label={t('hotspot.label')} value={hotspot.name} onChange={(name) => patch({ name }, 'name')} />
      <ChoiceField
        label={t('hotspot.icon')}
        choices={useVrTexts().individualIcons}
        value={hotspot.iconStyle}
        onChange={(iconStyle) => patch({ iconStyle })}
      />
    </Section>
  );
}
