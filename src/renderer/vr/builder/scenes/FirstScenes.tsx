/*
 * Renders a placeholder whose single button starts the same import as the button below the scene
 * list. It is disabled while the tour is read-only and busy while an import runs, both of which
 * come from the shared hooks.
 */
import { ImagePlus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button, Message } from '../../../ui/index.ts';
import styles from '../Workspace.module.css';
import { useWorkspace } from '../workspaceContext.ts';
import { useImport } from './useImport.ts';

/** Shown instead of the panorama while the tour has no scenes. */
export function FirstScenes() {
  const { t } = useTranslation('vrBuilder');
  const { isReadOnly } = useWorkspace();
  const { choose, isBusy } = useImport();
  return (
    <div className={styles.noScene}>
      <Message icon={ImagePlus} title={t('scenes.empty')} detail={t('scenes.emptyDetail')}>
        <Button variant="primary" disabled={isReadOnly} busy={isBusy} onClick={() => void choose()}>
          {t('scenes.import')}
        </Button>
      </Message>
    </div>
  );
}
