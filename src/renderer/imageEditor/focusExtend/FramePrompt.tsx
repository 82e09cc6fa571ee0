import { useTranslation } from 'react-i18next';
import { SettingSection } from '../../ai/kit/page/SettingFields.tsx';
import { TextArea } from '../../ui/index.ts';

interface FramePromptProps {
  value: string;
  onChange: (value: string) => void;
  /**
   * "inside": the frame lies within the picture, and that part is redrawn. "outside": the margins around the picture
   * are filled.
   */
  state?: 'inside' | 'outside';
}

export function FramePrompt({ value, onChange, state = 'inside' }: FramePromptProps) {
  const { t } = useTranslation(['focusExtend', 'tools']);
  const label = t(state === 'inside' ? 'merge.redrawPrompt' : 'merge.fillPrompt');
  const example = t(state === 'inside' ? 'controls.promptPlaceholder.focus' : 'controls.promptPlaceholder.extend');
  return (
    <SettingSection title={t('tools:common.promptTag')}>
      <TextArea
        label={label}
        placeholder={`${label} · ${example}`}
        data-testid="focus-extend-prompt"
        minRows={2}
        value={value}
        onChange={onChange}
      />
    </SettingSection>
  );
}
