import { TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { useLoaded } from '../platform/useLoaded.ts';
import { projects } from '../project/index.ts';
import { type LostEdits, listLostEdits } from '../project/live/lostEdits.ts';
import { Button } from '../ui/index.ts';
import styles from './LostEditsNotes.module.css';
import { discardLostEdits, saveLostEdits } from './project/boardCommands.ts';
import { useReloadWithProjects } from './useReloadWithProjects.ts';

/** Lists unsent edits of boards that the account can't open any more, until the user has saved or discarded them. */
export function LostEditsNotes() {
  const isComplete = useStore(projects.store, (state) => state.isComplete);
  const [loaded, reload] = useLoaded(listLostEdits);
  useReloadWithProjects(reload);
  useEffect(() => {
    if (isComplete) void reload();
  }, [isComplete, reload]);
  if (loaded.status !== 'ready') return null;
  return loaded.value.map((edits) => <LostEditsNote key={edits.canvasId} edits={edits} reload={reload} />);
}

function LostEditsNote({ edits, reload }: { edits: LostEdits; reload: () => Promise<void> }) {
  const { t } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  const { projectName: name } = edits;
  const run = (action: typeof saveLostEdits) => {
    setBusy(true);
    void action(edits)
      .then(reload)
      .finally(() => setBusy(false));
  };
  return (
    <section className={styles.note} role="alert">
      <TriangleAlert size={16} strokeWidth={1.6} aria-hidden />
      <div>
        <h2>{name ? t('boardList.lostEdits.title', { name }) : t('boardList.lostEdits.titleWithoutName')}</h2>
        <p>{t('boardList.lostEdits.detail')}</p>
      </div>
      <Button size="sm" disabled={isBusy} onClick={() => run(discardLostEdits)}>
        {t('boardList.lostEdits.discard')}
      </Button>
      <Button size="sm" variant="primary" busy={isBusy} onClick={() => run(saveLostEdits)}>
        {t('boardList.lostEdits.save')}
      </Button>
    </section>
  );
}
