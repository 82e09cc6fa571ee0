import { Globe } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { Button } from '../../../ui/index.ts';
import { PublishDialog } from './PublishDialog.tsx';
import { PublishedPages } from './PublishedPages.tsx';
import { publication } from './publication.ts';

/** Also shows the progress of a publication while its dialog is closed. */
export function PublishButton({ project }: { project: VrProject }) {
  const { t } = useTranslation('vrPublishing');
  const [view, setView] = useState<'publish' | 'pages' | null>(null);
  const percent = useStore(publication, (state) => (state.status === 'running' ? state.percent : null));
  return (
    <>
      <Button icon={Globe} onClick={() => setView('publish')}>
        {percent === null ? t('publish') : t('publishing', { percent })}
      </Button>
      {view === 'publish' && (
        <PublishDialog project={project} onClose={() => setView(null)} onManage={() => setView('pages')} />
      )}
      {view === 'pages' && (
        <PublishedPages organizationId={project.teamSource?.organizationId ?? null} onClose={() => setView(null)} />
      )}
    </>
  );
}
