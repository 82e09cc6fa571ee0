/** Changes a detected item in the selected picture without leaving the board. */
import { ScanSearch } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { finishOnBoard } from '../../board/assets/finishOnBoard.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { finalItemOf } from '../../board/nodes/picture/finalPicture.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { openBoards } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { addToast, Button, Form, Select, TextField } from '../../ui/index.ts';
import { PictureDock } from '../board/dock/PictureDock.tsx';
import { readLargePicture } from '../kit/mask/largePicture.ts';
import { useIsStarting, whileStarting } from '../kit/page/toolState.ts';
import { type SourcePicture, sourceOfNode } from '../kit/source/sourcePicture.ts';
import { aiJobs } from '../run/jobs.ts';
import type { DockPanelProps } from '../tools/registry.ts';
import { classifySceneFromAnalysisItems } from './analysis/analysisItems.ts';
import { itemName } from './areaName.ts';
import styles from './Regions.module.css';
import { REGION_TOOL, readRegionSettings } from './regionSettings.ts';
import { outlineOf } from './selectItem.ts';
import { startFailureText, startRegionEdit } from './startRegionEdit.ts';
import { useAnalysis } from './useAnalysis.ts';
import { newAreaId } from './useAreas.ts';

/**
 * Without an open session for the board, the dock has no content. The key remounts the form for
 * another item, so a chosen item is not carried over from one picture to the next.
 */
export function RegionDock(props: DockPanelProps) {
  const { board } = useCanvas();
  const session = openBoards.get(board.boardId) ?? null;
  return (
    <PictureDock {...props} tool={REGION_TOOL}>
      {(item) => session && <QuickEdit key={item.id} session={session} item={item} />}
    </PictureDock>
  );
}

/**
 * `sent` is set from the start of a job until the server accepts it. It keeps its own copy of the
 * prompt, because the user can go on typing in the meantime.
 */
interface Request {
  prompt: string;
  sent: { jobId: string; prompt: string } | null;
}

/**
 * Stands in for a picture without an entry, both when reading and when the first change is merged.
 */
const NO_REQUEST: Request = { prompt: '', sent: null };
/** The typed requests by picture. Otherwise, a click on the board would discard them, because it deselects the picture. */
const requests = createStore<Readonly<Record<string, Request>>>(() => ({}));

/**
 * Reads and changes the request stored under one key. `setState` merges shallowly, so returning
 * just this key leaves the requests of other pictures as they are.
 */
function useRequest(key: string) {
  const request = useStore(requests, (all) => all[key]) ?? NO_REQUEST;
  const change = useCallback(
    (changes: Partial<Request>) =>
      requests.setState(({ [key]: before = NO_REQUEST }) => ({ [key]: { ...before, ...changes } })),
    [key],
  );
  return { ...request, change };
}

/**
 * First offers the analysis, and the form once there are items. Submitting calls `run`, which
 * starts the edit and notes the job in `sent`. From then on the job store decides when the button
 * is free again and when the text is cleared.
 */
function QuickEdit({ session, item }: { session: BoardSession; item: SceneItem }) {
  const { t } = useTranslation('regions');
  const canvas = useCanvas();
  const { node } = item;
  const source = useSourceOfNode(session, node);
  const { items, step, start } = useAnalysis(session, source);
  const [chosenId, choose] = useState<string | null>(null);
  // The request and the starting state live outside the component, so the key has to name both
  // board and node.
  const key = `${session.boardId} ${node.id}`;
  const { prompt, sent, change } = useRequest(key);
  const isStarting = useIsStarting(key);
  // A job counts as sending while it is neither accepted nor unconfirmed. An unconfirmed one frees
  // the button, and so does a job that the store doesn't know.
  const isSending = useStore(aiJobs.store, ({ jobs }) => {
    const meta = jobs.get(sent?.jobId ?? '')?.meta;
    return meta !== undefined && !meta.serverBacked && !meta.isUnconfirmed;
  });
  // The job may already have moved to `past`, for example if it was accepted while the dock was
  // closed.
  const isAccepted = useStore(aiJobs.store, ({ jobs, past }) => {
    const job = jobs.get(sent?.jobId ?? '') ?? past.get(sent?.jobId ?? '');
    return job?.meta.serverBacked === true;
  });
  // Keep the request until then: if the server refuses it, the user would have to type it again. The server may also
  // accept it later, after "Retry" on the picture. Sending it once more would be paid for twice.
  useEffect(() => {
    // Only clears text that is still the sent one: if "in green" was sent and the field now says
    // "in green, matte", the new text stays. Setting `sent` to null keeps the effect from acting
    // on the same job again.
    if (isAccepted && sent) change({ sent: null, ...(prompt === sent.prompt && { prompt: '' }) });
  }, [isAccepted, sent, prompt, change]);
  // Falls back to the first item when nothing is chosen or a new analysis no longer contains the
  // chosen id. It is undefined only for an empty list.
  const chosen = items.find(({ id }) => id === chosenId) ?? items[0];

  async function run(): Promise<void> {
    if (!source || !chosen || !prompt.trim()) return;
    try {
      // If a layer was just hidden, the server must not get the picture that still contains it.
      await finalItemOf(canvas, item);
      const { assets } = session;
      // The bitmap is decoded just to learn the size of the picture, and closed at once because it
      // can hold a lot of memory.
      const bitmap = await createImageBitmap(await readLargePicture(assets, source.assetId));
      const pictureSize = { width: bitmap.width, height: bitmap.height };
      bitmap.close();
      // If there is no outline, the request only contains the position.
      const outline = await outlineOf(chosen, { assets, assetId: source.assetId }).catch(() => null);
      const area = { id: newAreaId(), label: itemName(chosen), prompt, reference: null, item: chosen, figure: null };
      // The default settings come first, so the values listed after them win.
      const edit = {
        ...readRegionSettings({}),
        areas: [{ ...area, shapes: outline ? [outline] : [] }],
        domain: classifySceneFromAnalysisItems(items),
        pictureSize,
      };
      const started = await startRegionEdit(session, source, edit);
      // `prompt` is the text at the time of submitting, not what has been typed since. If no job
      // was started, `sent` becomes null and the text remains.
      change({ sent: started && { jobId: started.jobId, prompt } });
    } catch (error) {
      console.warn('[ai] a region edit could not be started:', messageOf(error));
      // The request is not touched here, so the user can submit the same text again.
      addToast({ type: 'error', message: startFailureText(error) });
    }
  }

  // The button stays disabled until the source is found, as the analysis needs it, and is busy
  // while a step runs.
  if (!chosen) {
    return (
      <Button icon={ScanSearch} busy={step !== null} disabled={!source} onClick={start}>
        {t('analyze')}
      </Button>
    );
  }
  // The start is registered under the key, not in this component. A dock that is closed and
  // reopened during the preparation therefore still shows a busy button.
  return (
    <Form onSubmit={() => void whileStarting(key, () => finishOnBoard(session, run))}>
      <div className={styles.quick}>
        <Select
          aria-label={t('areas')}
          allowDeselect={false}
          data={items.map((item) => ({ value: item.id, label: itemName(item) }))}
          value={chosen.id}
          onChange={choose}
        />
        <TextField
          aria-label={t('request', { name: itemName(chosen) })}
          placeholder={t('requestPlaceholder')}
          value={prompt}
          onChange={(next) => change({ prompt: next })}
        />
        <Button type="submit" variant="primary" busy={isStarting || isSending} disabled={!prompt.trim()}>
          {t('run')}
        </Button>
      </div>
    </Form>
  );
}

/**
 * Finds the source picture of a node. The result is null until the first lookup succeeds; a failed
 * lookup is only logged.
 */
function useSourceOfNode(session: BoardSession, node: SceneItem['node']): SourcePicture | null {
  const [source, setSource] = useState<SourcePicture | null>(null);
  const { assetId, turns } = pictureOf(node);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run when the node shows another picture
  useEffect(() => {
    // Lookups can finish out of order. The cleanup marks an older one as outdated, so that its
    // late answer can't replace the source of the picture shown now.
    let isCurrent = true;
    sourceOfNode(session, node).then(
      (found) => isCurrent && setSource(found),
      (error) => console.warn('[ai] a picture could not be prepared:', messageOf(error)),
    );
    return () => {
      isCurrent = false;
    };
  }, [session, assetId, turns]);
  return source;
}
