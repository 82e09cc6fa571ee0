/** The purpose and the mood of the finished room. */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { Button, Select, TextArea, TextField } from '../../../ui/index.ts';
import { QualityChoice } from '../../kit/page/QualityChoice.tsx';
import { SettingSection } from '../../kit/page/SettingFields.tsx';
import { StyleChoice } from '../../kit/presets/StyleChoice.tsx';
import type { StyleDomain } from '../../tools/stylize.ts';
import { type SpaceType, spaceTypesOf } from '../brief/choices.ts';
import { LIGHTING_IDS } from '../scene/roomLights.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';
import { ChoiceGrid } from './ChoiceGrid.tsx';

/**
 * Each control writes only its own fields through `change`, which merges them into the newest
 * brief. The two text fields pass a fixed gesture, "detail" or "notes", so that typing is not
 * undone letter by letter. The selects, the lighting and the style pass none.
 */
export function WishesStep({ editor, boardId }: { editor: ConceptEditor; boardId: ProjectId | null }) {
  const { t } = useTranslation('common');
  const { brief, change } = editor;
  // The domain whose styles are being browsed. It starts with the domain of the brief but is
  // separate from it: switching it in StyleChoice shows other styles without turning a room into a
  // building.
  const [domain, setDomain] = useState<StyleDomain>(brief.domain);
  // A null `style` means that none is chosen. Then the button that removes it is hidden and no
  // style is marked.
  const { spaceType, spaceTypeDetail, lightingPreset, style, notes } = brief;
  // The label and the list of space types follow the domain of the brief, not the browsed one. The
  // cast keeps null, which stands for no chosen type.
  return (
    <>
      <Select
        label={t(`conceptToImage.wishes.${brief.domain === 'interior' ? 'spaceType' : 'buildingType'}`)}
        placeholder={t('conceptToImage.wishes.anySpace')}
        clearable
        value={spaceType}
        onChange={(next) => change({ spaceType: next as SpaceType | null })}
        data={spaceTypesOf(brief.domain).map((value) => ({ value, label: t(`conceptToImage.spaceTypes.${value}`) }))}
      />
      <TextField
        label={t('conceptToImage.wishes.detail')}
        placeholder={t('conceptToImage.wishes.detailPlaceholder')}
        maxLength={200}
        value={spaceTypeDetail}
        onChange={(text) => change({ spaceTypeDetail: text }, 'detail')}
      />
      <SettingSection title={t('conceptToImage.wishes.lighting')}>
        <ChoiceGrid
          label={t('conceptToImage.wishes.lighting')}
          value={lightingPreset}
          options={LIGHTING_IDS.map((value) => ({ value, label: t(`conceptToImage.lighting.${value}`) }))}
          onChange={(next) => change({ lightingPreset: next })}
        />
      </SettingSection>
      <TextArea
        label={t('conceptToImage.wishes.notes')}
        placeholder={t('conceptToImage.wishes.notesPlaceholder')}
        minRows={2}
        maxRows={6}
        maxLength={1000}
        value={notes}
        onChange={(text) => change({ notes: text }, 'notes')}
      />
      <QualityChoice value={brief} onChange={change} />
      <SettingSection title={t('conceptToImage.wishes.style')}>
        {style && (
          <Button size="sm" onClick={() => change({ style: null })}>
            {t('conceptToImage.wishes.noStyle')}
          </Button>
        )}
        <StyleChoice
          boardId={boardId}
          domain={domain}
          chosenId={style?.id ?? null}
          onDomain={setDomain}
          onChoose={(next) => change({ style: next })}
        />
      </SettingSection>
    </>
  );
}
