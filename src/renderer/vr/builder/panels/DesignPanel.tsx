/*
 * Edits the design that the whole tour shares: the viewer font, the look of each hotspot kind, and
 * the sections listed in DESIGN_FIELDS. The controls read their values from the open project and
 * keep no copy. A change leaves as a small nested patch, which is merged into the current design
 * through the workspace's edit.
 */
import { useTranslation } from 'react-i18next';
import {
  VR_HOTSPOT_DESIGN_KINDS,
  VR_VIEWER_FONT_FAMILY_PRETENDARD,
  VR_VIEWER_FONT_FAMILY_SYSTEM,
} from '../../../../shared/vr/vrProjectSchema.ts';
import { ChoiceField, Section } from '../fields.tsx';
import { mergeVrViewerDesign, patchViewer, type VrViewerDesignPatch } from '../tour/tourEdits.ts';
import { useVrTexts } from '../useVrTexts.ts';
import { useWorkspace } from '../workspaceContext.ts';
import { DESIGN_FIELDS, DesignFields, HOTSPOT_DESIGN_FIELDS } from './DesignFields.tsx';
import styles from './SettingsPanel.module.css';

/**
 * Any other font brings up a note below the choice.
 */
const FONTS_OF_EVERY_VISITOR: readonly string[] = [VR_VIEWER_FONT_FAMILY_PRETENDARD, VR_VIEWER_FONT_FAMILY_SYSTEM];
/**
 * Object.keys returns plain strings, so the cast restores the keys that index both DESIGN_FIELDS
 * and the design.
 */
const SECTIONS = Object.keys(DESIGN_FIELDS) as (keyof typeof DESIGN_FIELDS)[];

export function DesignPanel() {
  const { t } = useTranslation('vrBuilder');
  const texts = useVrTexts();
  const { project, edit } = useWorkspace();
  const { design } = project.settings.viewer;
  // Merges into the design that edit passes in, not the one from this render, so an edit made in
  // between isn't overwritten. Callers pass only the changed branch, such as { fontFamily } with
  // the name 'font', which edit receives as "design font".
  const patch = (change: VrViewerDesignPatch, name: string) =>
    edit(
      (current) => patchViewer({ design: mergeVrViewerDesign(current.settings.viewer.design, change) })(current),
      `design ${name}`,
    );
  return (
    <>
      <Section>
        <ChoiceField
          label={t('design.font')}
          choices={texts.fontFamilies}
          value={design.fontFamily}
          onChange={(fontFamily) => patch({ fontFamily }, 'font')}
        />
        {!FONTS_OF_EVERY_VISITOR.includes(design.fontFamily) && <p className={styles.note}>{t('design.fontNote')}</p>}
      </Section>
      {VR_HOTSPOT_DESIGN_KINDS.map((kind) => (
        <Section key={kind} title={t('design.hotspots', { kind: texts.hotspotKinds[kind] })}>
          <DesignFields
            fields={HOTSPOT_DESIGN_FIELDS[kind]}
            values={design.hotspots[kind]}
            onChange={(field, value) => patch({ hotspots: { [kind]: { [field]: value } } }, `${kind} ${field}`)}
          />
        </Section>
      ))}
      {SECTIONS.map((section) => (
        <Section key={section} title={t(`design.sections.${section}`)}>
          <DesignFields
            fields={DESIGN_FIELDS[section]}
            values={design[section]}
            onChange={(field, value) => patch({ [section]: { [field]: value } }, `${section} ${field}`)}
          />
        </Section>
      ))}
    </>
  );
}
