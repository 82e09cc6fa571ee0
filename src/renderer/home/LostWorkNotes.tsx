import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { useLoaded } from '../platform/useLoaded.ts';
import { projects } from '../project/index.ts';
import { Button } from '../ui/index.ts';
import styles from './LostWorkNotes.module.css';
import { type LostWork, listLostWork } from './lostWork.ts';
import { useReloadWithProjects } from './useReloadWithProjects.ts';

/** Lists unsent changes that the account can't reach any more, until the user has saved or discarded them. */
export function LostWorkNotes() {
  // Until all lists have arrived, projects of teams and of other people look like lost ones.
  const isComplete = useStore(projects.store, (state) => state.isComplete);
  return isComplete && <LoadedNotes />;
}

function LoadedNotes() {
  const [loaded, reload] = useLoaded(listLostWork);
  useReloadWithProjects(reload);
  if (loaded.status !== 'ready') return null;
  return loaded.value.map((work) => <LostWorkNote key={work.id} work={work} reload={reload} />);
}

function LostWorkNote({ work, reload }: { work: LostWork; reload: () => Promise<void> }) {
  const { t } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  const { name } = work;
  const run = (action: () => Promise<void>) => {
    setBusy(true);
    void action()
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
      <Button size="sm" disabled={isBusy} onClick={() => run(work.discard)}>
        {t('boardList.lostEdits.discard')}
      </Button>
      <Button size="sm" variant="primary" disabled={isBusy} onClick={() => run(work.save)}>
        {t('boardList.lostEdits.save')}
      </Button>
    </section>
  );
}
