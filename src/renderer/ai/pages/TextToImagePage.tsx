import { useTranslation } from 'react-i18next';
import { GPT_IMAGE_25_QUALITIES, isGptImage25 } from '../../../shared/ai/gptImage25Options.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { Checkbox, SegmentedControl, Select, TextArea } from '../../ui/index.ts';
import { AspectShape } from '../board/CreateFields.tsx';
import { sizeOfAspect } from '../board/places.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { readToolState } from '../kit/page/toolState.ts';
import { useTool } from '../kit/page/useTool.ts';
import { offerReplacedText } from '../kit/presets/offerReplacedText.ts';
import { storedReferences } from '../kit/source/storedReferences.ts';
import { type CreateSettings, createModelsOn, readCreateSettings } from '../tools/create.ts';
import { IMAGE_SIZES } from '../tools/quality.ts';
import { CreatePresets } from './create/CreatePresets.tsx';
import { ReferenceFields } from './create/ReferenceFields.tsx';
import styles from './create/TextToImagePage.module.css';

/** Creates pictures from a prompt. */
export default function TextToImagePage({ params }: PageProps) {
  const { t } = useTranslation('textToImage');
  const session = useTool('create', params);
  const models = createModelsOn(session.boardId);
  const settings = readCreateSettings(session.settings, models);
  // `settings` has another model if the project doesn't support the chosen one. Don't save that: the user may return to a
  // project that does, and would lose the references with it.
  const change = (changes: Partial<CreateSettings>) =>
    session.change({ settings: { ...readToolState('create').settings, ...changes } });
  const model = models.find(({ id }) => id === settings.model);
  function choosePreset(prompt: string): void {
    change({ prompt });
    offerReplacedText(settings.prompt, () =>
      session.change({ settings: { ...readToolState('create').settings, prompt: settings.prompt } }),
    );
  }
  return (
    <ToolPage
      session={session}
      settings={
        <>
          <TextArea
            label={t('prompt')}
            placeholder={t('placeholder')}
            minRows={5}
            maxRows={12}
            value={settings.prompt}
            onChange={(prompt) => change({ prompt })}
          />
          <Select
            label={t('model')}
            allowDeselect={false}
            data={models.map(({ id, label }) => ({ value: id, label }))}
            value={settings.model}
            onChange={(id) => id && change({ model: id })}
          />
          {model && model.aspects.length > 0 && (
            <fieldset className={styles.aspects}>
              <legend>{t('aspect')}</legend>
              {model.aspects.map((aspect) => (
                <button
                  key={aspect}
                  type="button"
                  aria-pressed={aspect === settings.aspectRatio}
                  onClick={() => change({ aspectRatio: aspect })}
                >
                  <AspectShape aspect={aspect} />
                  {aspect}
                </button>
              ))}
            </fieldset>
          )}
          {isGptImage25(settings.model) && <GptFields settings={settings} onChange={change} />}
          {model?.takesReferences && (
            <ReferenceFields
              boardId={session.boardId}
              references={settings.references}
              onChange={(references) => change({ references })}
            />
          )}
        </>
      }
      empty={<CreatePresets onChoose={choosePreset} />}
      action={{
        label: t('generate'),
        isPossible: settings.prompt.trim() !== '',
        run: () =>
          void session.run(
            async ({ boardId }) => ({ ...settings, references: await storedReferences(settings, boardId) }),
            { size: sizeOfAspect(settings.aspectRatio), keepsSettings: true },
          ),
      }}
    />
  );
}

interface GptFieldsProps {
  settings: CreateSettings;
  onChange: (changes: Partial<CreateSettings>) => void;
}

function GptFields({ settings, onChange }: GptFieldsProps) {
  const { t } = useTranslation('textToImage');
  return (
    <>
      <SegmentedControl
        fullWidth
        aria-label={t('size')}
        data={[...IMAGE_SIZES]}
        value={settings.size}
        onChange={(size) => onChange({ size })}
      />
      <Select
        label={t('quality')}
        allowDeselect={false}
        data={GPT_IMAGE_25_QUALITIES.map((value) => ({ value, label: t(`qualities.${value}`) }))}
        value={settings.quality}
        onChange={(quality) => quality && onChange({ quality })}
      />
      <Checkbox
        label={t('transparent')}
        checked={settings.isTransparent}
        onChange={({ currentTarget: { checked } }) => onChange({ isTransparent: checked })}
      />
    </>
  );
}
