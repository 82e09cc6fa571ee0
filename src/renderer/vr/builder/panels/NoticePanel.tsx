import { useTranslation } from 'react-i18next';
import type { VrProjectNotice } from '../../../../shared/vr/model.ts';
import { Section, SwitchField } from '../fields.tsx';
import { useWorkspace } from '../workspaceContext.ts';
import { RichTextField } from './RichTextField.tsx';

export function NoticePanel() {
  const { t } = useTranslation('vrBuilder');
  const { project, edit, isReadOnly } = useWorkspace();
  const { notice } = project;
  const patch = (change: Partial<VrProjectNotice>, name = '') =>
    edit((current) => ({ ...current, notice: { ...current.notice, ...change } }), name);
  return (
    <Section>
      <SwitchField label={t('notice.enabled')} value={notice.enabled} onChange={(enabled) => patch({ enabled })} />
      <RichTextField
        label={t('notice.text')}
        html={notice.html || escapeHtml(notice.text)}
        disabled={isReadOnly}
        onChange={(html, text) => patch({ html, text }, 'notice')}
      />
    </Section>
  );
}

/** Older notices are plain text and have to be converted to HTML. */
function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('\n', '<br>');
}
