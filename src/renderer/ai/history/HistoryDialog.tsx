/*
 * Shows one history entry in a dialog, with the result on one side and its facts and actions on
 * the other. Result chooses between a 3D view, a video player and a picture, and a missing picture
 * gets one repair attempt before a message replaces it. Facts starts with the values of the list
 * entry and fills in the details once the whole entry has been read. The dialog doesn't know the
 * list: removing, sharing and stepping to a neighbour are callbacks of the parent. Both halves
 * have the entry's id as their key, so no repair state or loaded detail carries over to the next
 * entry.
 */
import { ChevronLeft, ChevronRight, CircleAlert, Copy, Download, Trash2 } from 'lucide-react';
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatImageEngineLabel } from '../../../shared/ai/generationOptionLabelPolicy.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { HistoryDisplayEntry, HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { invokeMain } from '../../bridge/index.ts';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { useLoaded } from '../../platform/useLoaded.ts';
import { projects } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { addToast, Button, Dialog, IconButton, Message, Skeleton, TextButton } from '../../ui/index.ts';
import { showOnBoard } from '../board/showOnBoard.ts';
import { readWholeEntry, reopenEntry } from '../kit/page/openTool.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { CompareView, comparedPicture } from '../kit/viewer/CompareView.tsx';
import { usePicture } from '../kit/viewer/usePicture.ts';
import { canReopenTool, toolOfEntry } from '../tools/registry.ts';
import { VideoPlayer } from '../videos/VideoPlayer.tsx';
import { FactRows } from './FactRows.tsx';
import styles from './HistoryPage.module.css';
import { pictureIdOf } from './historyEntries.ts';
import { canPublish, nameOfEntry, productOfEntry } from './historyList.ts';
import { getHistoryDisplayEntryById } from './historyReads.ts';
import { isModelEntry, isVideoEntry, saveEntry } from './saveEntries.ts';

/**
 * The dynamic import keeps the 3D viewer out of the initial load. ModelView is a named export, so
 * it is passed on as the default one.
 */
const ModelView = loadOnDemand(
  async () => ({ default: (await import('../models/ModelView.tsx')).ModelView }),
  () => <Skeleton width="100%" height="100%" />,
);

interface HistoryDialogProps {
  entry: HistoryEntry;
  onRemove: () => void;
  onShare: () => void;
  onClose: () => void;
  /** Null at the start and the end of the list. */
  previous: (() => void) | null;
  next: (() => void) | null;
}

/** Shows one result in full size beside its source, with its settings and the available actions. */
export function HistoryDialog(props: HistoryDialogProps) {
  const { entry, onRemove, onShare, onClose, previous, next } = props;
  const { t } = useTranslation(['history', 'common']);
  // Without a tool that can be reopened, the edit button stays visible but disabled, and its title
  // tells why.
  const canReopen = canReopenTool(toolOfEntry(entry));
  const content = useRef<HTMLDivElement>(null);
  useArrowKeys(content, { ArrowLeft: previous, ArrowRight: next });
  return (
    <Dialog open onClose={onClose} title={nameOfEntry(entry)} width={1080}>
      <div className={styles.detail} ref={content}>
        <div className={styles.stage}>
          <Result key={entry.id} entry={entry} />
        </div>
        <div className={styles.side}>
          <Facts key={entry.id} entry={entry} />
          <div className={styles.icons}>
            <IconButton icon={Trash2} label={t('remove')} onClick={onRemove} />
            <span>
              <IconButton icon={ChevronLeft} label={t('previous')} disabled={!previous} onClick={() => previous?.()} />
              <IconButton icon={ChevronRight} label={t('next')} disabled={!next} onClick={() => next?.()} />
            </span>
          </div>
          <div className={styles.actions}>
            {entry.resultAssetId && (
              <Button
                disabled={!canPublish(entry)}
                title={canPublish(entry) ? undefined : t('notPublishable')}
                onClick={onShare}
              >
                {t('share')}
              </Button>
            )}
            <Button icon={Download} onClick={() => void saveEntry(entry)}>
              {t('download')}
            </Button>
            <Button
              variant="primary"
              disabled={!canReopen}
              title={canReopen ? undefined : t('noSettings')}
              onClick={() => void reopenEntry(entry)}
            >
              {t('edit')}
            </Button>
          </div>
        </div>
      </div>
    </Dialog>
  );
}

/**
 * The arrow keys are ignored while the user moves the divider of the comparison or the camera of a 3D model, and while
 * another dialog is open on top, because they move the caret in its text fields.
 */
function useArrowKeys(
  content: RefObject<HTMLElement | null>,
  steps: Readonly<Record<string, (() => void) | null>>,
): void {
  // There is no dependency list on purpose: steps is a new object at each render, so the listener
  // is replaced each time and calls the callbacks of the entry that is shown now.
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      const step = steps[event.key];
      const target = event.target instanceof Element ? event.target : null;
      const isBusy = target?.closest('[role=slider], canvas, input, video');
      const dialog = target?.closest('[role=dialog]');
      // A step is undefined for other keys and null at the ends of the list, and both leave the
      // event alone. If the focus is outside all dialogs, dialog is null or undefined and the
      // arrows still work. Only a dialog that doesn't contain this content blocks them.
      if (!step || event.defaultPrevented || isBusy || (dialog && !dialog.contains(content.current))) return;
      event.preventDefault();
      step();
    };
    addEventListener('keydown', press);
    return () => removeEventListener('keydown', press);
  });
}

function Result({ entry }: { entry: HistoryEntry }) {
  const { id, resultAssetId, boardId = null, apiGenerationId: jobId = null } = entry;
  // A model or video entry without a result asset fails both checks and ends at the picture below.
  if (resultAssetId && isModelEntry(entry)) {
    return <ModelView model={{ assetId: resultAssetId, boardId, jobId, name: nameOfEntry(entry) }} />;
  }
  if (resultAssetId && isVideoEntry(entry)) {
    const assets = assetsOfBoard(boardId);
    return <VideoPlayer key={id} assets={assets} assetId={resultAssetId} name={nameOfEntry(entry)} />;
  }
  return <RepairedPicture entry={entry} />;
}

/** Tries to find a missing picture in all places that its history entry mentions. This runs only once. */
function RepairedPicture({ entry }: { entry: HistoryEntry }) {
  // The state only moves forward, from none over running to done. A picture that is still missing
  // after the attempt calls onMissing again, and the check for none stops a second repair.
  const [repair, setRepair] = useState<'none' | 'running' | 'done'>('none');
  async function onMissing(): Promise<void> {
    if (repair !== 'none') return;
    setRepair('running');
    // The repair gets the whole entry if it can be read. If reading fails or finds nothing, the
    // shorter entry of the list has to do.
    const historyEntry = (await readWholeEntry(entry).catch(() => null)) ?? entry;
    await invokeMain('asset:repair-history-cache', { historyEntry, repairSource: 'history-detail' }).catch((error) =>
      console.warn('[History] a missing picture could not be repaired:', messageOf(error)),
    );
    // This is also reached after a failed repair, because the error is caught above. Otherwise,
    // the skeleton would stay forever.
    setRepair('done');
  }
  if (repair === 'running') return <Skeleton width="100%" height="100%" />;
  // The key changes from none to done, so Picture mounts again after the attempt and requests its
  // files anew instead of keeping the missing result.
  return <Picture key={repair} entry={entry} onMissing={onMissing} />;
}

function Picture({ entry, onMissing }: { entry: HistoryEntry; onMissing: () => Promise<void> }) {
  const { t } = useTranslation('aiTools');
  const assets = assetsOfBoard(entry.boardId);
  const after = usePicture(assets, pictureIdOf(entry) ?? null);
  const before = usePicture(assets, entry.sourceAssetId ?? null);
  const isMissing = after === 'missing';
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run only once for each missing picture
  useEffect(() => {
    if (isMissing) void onMissing();
  }, [isMissing]);
  if (isMissing || !pictureIdOf(entry)) return <Message icon={CircleAlert} title={t('result.gone')} />;
  // Waits for the source too if the entry names one, so that the view doesn't open without a
  // comparison and change a moment later. A missing source doesn't block, because the text
  // 'missing' is truthy.
  if (!after || (entry.sourceAssetId && !before)) return <Skeleton width="100%" height="100%" />;
  // A source that is missing or not an image element gives null, and the result is shown without a
  // comparison.
  const source = before instanceof HTMLImageElement ? comparedPicture(before) : null;
  return <CompareView before={source} after={comparedPicture(after)} mode="result" tool={toolOfEntry(entry)} />;
}

function Facts({ entry }: { entry: HistoryEntry }) {
  const { t, i18n } = useTranslation('history');
  const [loaded] = useLoaded(() => getHistoryDisplayEntryById(entry.id));
  // Null while the details load and also if loading fails, so each use below needs a fallback to
  // the list entry.
  const whole = loaded.status === 'ready' ? loaded.value : null;
  // An empty userPrompt also falls back to the entry's prompt, which ?? would not do.
  const prompt = whole?.userPrompt || entry.prompt;
  // Reads the projects once per render without subscribing to them. A board that can't be found
  // leaves the value empty, so there is no link to it.
  const board = entry.boardId ? findBoard(projects.store.getState().projects, entry.boardId)?.board : undefined;
  const created = new Intl.DateTimeFormat(i18n.language, { dateStyle: 'long', timeStyle: 'short' });
  const copy = async () => {
    // The toast comes after the await, so it only confirms a copy that succeeded.
    await navigator.clipboard.writeText(prompt ?? '');
    addToast({ type: 'success', message: t('promptCopied') });
  };
  const facts: [label: string, value: ReactNode][] = [
    [
      t('facts.prompt'),
      prompt && (
        <>
          {prompt} <IconButton icon={Copy} size="sm" label={t('copyPrompt')} onClick={() => void copy()} />
        </>
      ),
    ],
    [t('facts.product'), productOfEntry(entry)],
    [t('facts.engine'), engineOf(entry, whole)],
    [t('facts.created'), created.format(Date.parse(entry.createdAt))],
    [
      t('facts.board'),
      board && <TextButton onClick={() => showOnBoard(board.id, entry.resultAssetId)}>{board.name}</TextButton>,
    ],
  ];
  return (
    <dl className={styles.words}>
      <FactRows facts={facts} />
    </dl>
  );
}

/** Returns the name of the model that was used, not the name of the quality level. */
function engineOf(entry: HistoryEntry, whole: HistoryDisplayEntry | null): string | null {
  // Only a final " Video" is cut off: "Abc Video" becomes "Abc", but "Video Abc" stays as it is.
  if (isVideoEntry(entry) || isModelEntry(entry)) return entry.engineLabel?.replace(/ Video$/, '') ?? null;
  // Until the details are loaded, the label is built from engineId alone, without quality and
  // size. It can therefore become more exact after the first render.
  return formatImageEngineLabel({
    modelId: whole?.engineModelId ?? entry.engineId,
    quality: whole?.engineQuality,
    size: whole?.engineSize,
  });
}
