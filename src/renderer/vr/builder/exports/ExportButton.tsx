/*
 * Opens a menu with the entries of `exportActions` for the open tour. The target holds just the
 * project id, and a missing title becomes an empty name.
 */
import { Download } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { ActionMenu, Button } from '../../../ui/index.ts';
import { exportActions } from './exportActions.ts';

export function ExportButton({ project }: { project: VrProject }) {
  const { t } = useTranslation('vrExports');
  return (
    <ActionMenu groups={() => [{ entries: exportActions({ projectId: project.id }, project.title ?? '') }]}>
      <Button icon={Download}>{t('export')}</Button>
    </ActionMenu>
  );
}
