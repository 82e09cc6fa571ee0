/*
 * Tells how far saving has got, with the first case that applies: read-only, then a failed save as
 * a button that calls `flush` again, and otherwise saved or saving.
 */
import { Check } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/index.ts';
import { tourSession, useTour } from './tour/tourSession.ts';
import styles from './Workspace.module.css';

export function SaveState() {
  const { t } = useTranslation('vrBuilder');
  const { hasUnsaved, isSaving, saveError, source, isFinishing } = useTour();
  if (source.readOnly && !isFinishing) return <span className={styles.saveState}>{t('save.readOnly')}</span>;
  if (saveError && !isSaving) {
    return (
      <Button size="sm" variant="danger" onClick={() => void tourSession.flush()}>
        {t('save.failed')}
      </Button>
    );
  }
  // Edits that still wait for their save already show as saving, even while `isSaving` is false.
  const isSaved = !hasUnsaved && !isSaving;
  return (
    <span className={styles.saveState} role="status">
      {isSaved && <Check size={14} strokeWidth={1.6} aria-hidden />}
      {t(isSaved ? 'save.saved' : 'save.saving')}
    </span>
  );
}
