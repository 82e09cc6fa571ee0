/** Pictures from words, with room to look at them. Every result also stands on the chosen board. */
import { Frame, Plus, Sparkles } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { createProject } from '../../project/commands/projectCommands.ts';
import { projects } from '../../project/index.ts';
import { accountAssets } from '../../project/pictures/accountAssets.ts';
import { listProjects } from '../../project/projectItems.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { useOpenBoard } from '../../project/session/useOpenBoard.ts';
import { leaveBoard } from '../../project/tabs.ts';
import { Button, Form, Message, Select, TextArea } from '../../ui/index.ts';
import { AspectChoice, ModelChoice, References } from '../board/CreateFields.tsx';
import { changeSettings, generateDock } from '../board/generateDock.ts';
import { sizeOfAspect } from '../board/places.ts';
import { WaitingPicture } from '../board/WaitingPicture.tsx';
import { HistoryList } from '../history/HistoryPanel.tsx';
import { pictureIdOf } from '../history/historyEntries.ts';
import { startRun } from '../run/runs.ts';
import { canGenerateOn } from '../run/teamScope.ts';
import { completedJobOf, readWaiting } from '../run/waitingNode.ts';
import { LargePicture } from './LargePicture.tsx';
import { placeBehindAll } from './placeBehindAll.ts';
import styles from './TextToImagePage.module.css';

/**
 * Decides which board receives the results and leaves everything else to Studio. Without a board
 * that the user can generate on, it only offers to create one.
 */
export default function TextToImagePage({ params }: PageProps) {
  const { t, i18n } = useTranslation(['textToImage', 'common', 'tools', 'activity']);
  const { projects: folders, currentBoardId } = useStore(projects.store);
  // Both the fallback below and the choices in the list come from this filtered list, so a board
  // that can't be generated on is never passed to Studio.
  const own = listProjects(folders, { place: { kind: 'all' }, order: 'opened', language: i18n.language }).filter(
    ({ board }) => canGenerateOn(board.id),
  );
  // The initial value is read only on the first render. If another board becomes the current one
  // later, the choice here stays as it is.
  const [chosen, setChosen] = useState(params.board ?? currentBoardId);
  // The choice is checked against the list on each render, because the board may be gone or not
  // allowed. With the boards b2 and b5 in the list, a choice of b9 gives b2, and an empty list
  // gives null.
  const boardId = own.find(({ board }) => board.id === chosen)?.board.id ?? own[0]?.board.id ?? null;

  if (!boardId) {
    return (
      <Message icon={Frame} title={t('noBoard')}>
        <Button variant="primary" icon={Plus} onClick={() => void createProject(null)}>
          {t('common:boardList.create')}
        </Button>
      </Message>
    );
  }
  // The key makes React build a new Studio for another board. That clears the shown result, which
  // belongs to the previous board, and runs the cleanup that leaves that board.
  return (
    <Studio
      key={boardId}
      boardId={boardId}
      boardChoice={
        <Select
          label={t('board')}
          allowDeselect={false}
          searchable={own.length > 8}
          data={own.map(({ board }) => ({ value: board.id, label: board.name }))}
          value={boardId}
          onChange={setChosen}
        />
      }
    />
  );
}

/**
 * What the stage shows, or null before the first result or pick. A new picture is kept only as its
 * job, because its node on the board changes while the job runs; a history entry is complete and
 * is kept whole.
 */
type Shown = { kind: 'made'; jobId: string } | { kind: 'history'; entry: HistoryEntry } | null;

/**
 * Opens the board, collects the settings and shows the result between the form and the history.
 * The form and the history work while the board is still opening; only generating has to wait for
 * the session.
 */
function Studio({ boardId, boardChoice }: { boardId: string; boardChoice: React.ReactNode }) {
  const { t } = useTranslation(['textToImage', 'common', 'activity']);
  // The settings live in a shared store and not in this component, so the prompt is not lost when
  // Studio is built anew for another board.
  const { settings } = useStore(generateDock);
  const opening = useOpenBoard(boardId);
  const [shown, setShown] = useState<Shown>(null);
  // Does nothing on arrival and only returns the cleanup, which leaves the board when the page
  // closes or the board changes.
  useEffect(() => () => leaveBoard(boardId), [boardId]);
  const session = opening.status === 'open' ? opening.session : null;
  // A prompt of spaces counts as empty, and a board that is open for viewing only can't take a
  // result.
  const isReady = settings.prompt.trim() !== '' && session !== null && !session.viewOnly;

  // Repeats the check of the button, so a submit that arrives in another way does nothing. The
  // check also tells TypeScript that the session is not null below.
  async function generate(): Promise<void> {
    if (!session || !isReady) return;
    // Reads the nodes at the moment of the click and not from the last render, so nodes added
    // meanwhile are counted. If the content spans x from 0 to 500, the new picture starts at 540,
    // level with the top edge of the content.
    const rect = placeBehindAll(session.board.store.getState().content.nodes, sizeOfAspect(settings.aspectRatio));
    const jobId = await startRun({ ...session, tool: 'create', settings, rect });
    // Without a job the stage keeps what it showed before.
    if (jobId) setShown({ kind: 'made', jobId });
  }

  return (
    <div className={styles.page}>
      <section className={styles.settings} aria-label={t('title')}>
        <h1>{t('title')}</h1>
        <Form onSubmit={() => void generate()}>
          <TextArea
            label={t('prompt')}
            placeholder={t('placeholder')}
            minRows={5}
            maxRows={12}
            value={settings.prompt}
            onChange={(prompt) => changeSettings({ prompt })}
          />
          <div className={styles.choices}>
            <ModelChoice boardId={boardId} />
            <AspectChoice boardId={boardId} />
            <References boardId={boardId} assets={accountAssets} offered={null} />
          </div>
          {boardChoice}
          <Button type="submit" variant="primary" icon={Sparkles} fullWidth disabled={!isReady}>
            {t('generate')}
          </Button>
        </Form>
        {opening.status === 'failed' && (
          <p className={styles.failure} role="alert">
            {t('activity:failures.offline')} <Button onClick={opening.retry}>{t('common:actions.retry')}</Button>
          </p>
        )}
      </section>
      <section className={styles.stage}>
        {shown?.kind === 'history' && <LargePicture assets={accountAssets} assetId={pictureIdOf(shown.entry) ?? ''} />}
        {shown?.kind === 'made' && session && <Made session={session} jobId={shown.jobId} />}
        {!shown && <Message icon={Sparkles} title={t('canvasEmpty')} detail={t('canvasEmptyDetail')} />}
      </section>
      <aside className={styles.history} aria-label={t('history')}>
        <h2>{t('history')}</h2>
        <HistoryList
          assets={accountAssets}
          pickLabel={t('openPage')}
          selectedId={shown?.kind === 'history' ? shown.entry.id : null}
          onPick={(entry) => setShown({ kind: 'history', entry })}
        />
      </aside>
    </div>
  );
}

/** What was asked for here: the waiting picture of the board, then the picture itself. */
function Made({ session, jobId }: { session: BoardSession; jobId: string }) {
  const { t } = useTranslation('textToImage');
  // Finds the node by its job in both phases: while it waits, and once it is completed. The same
  // Made therefore switches from the waiting picture to the result as soon as the board changes.
  // If the node is deleted, nothing matches and the empty stage appears.
  const node = useStore(session.board.store, ({ content }) =>
    content.nodes.find((each) => (readWaiting(each)?.jobId ?? completedJobOf(each)) === jobId),
  );
  if (!node) return <Message icon={Sparkles} title={t('canvasEmpty')} detail={t('canvasEmptyDetail')} />;
  const waiting = readWaiting(node);
  if (waiting) {
    // The waiting area takes its proportions from the node on the board, so a node of 300 by 200
    // gives a ratio of 300 / 200.
    const [width, height] = [Number(node.style?.width), Number(node.style?.height)];
    return (
      <div className={styles.waiting} style={{ aspectRatio: `${width} / ${height}` }}>
        <WaitingPicture node={node} waiting={waiting} place={session} />
      </div>
    );
  }
  // Reached only when the node no longer waits, so it was found through its completed job.
  return (
    <LargePicture assets={session.assets} assetId={String(node.data.assetId)}>
      <Button icon={Frame} onClick={() => openPage('board', { id: session.boardId })}>
        {t('showOnBoard')}
      </Button>
    </LargePicture>
  );
}
