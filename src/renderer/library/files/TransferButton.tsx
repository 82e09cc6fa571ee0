import {
  ArrowDownToLine,
  ArrowDownUp,
  ArrowUpFromLine,
  ExternalLink,
  FolderOpen,
  Pause,
  Play,
  RotateCw,
  X,
} from 'lucide-react';
import { Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { DownloadRow, UploadRow } from '../../../shared/channels/fileLibrary.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { sizeText } from '../../board/files/documentNode.ts';
import { invokeMain } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { type DownloadActivity, dismissDownload, downloadActivity } from '../../platform/downloads/downloadActivity.ts';
import {
  addToast,
  Button,
  CountBadge,
  IconButton,
  Message,
  Popover,
  Progress,
  SkeletonRows,
  useEscape,
} from '../../ui/index.ts';
import { timeAgo } from '../../ui/timeAgo.ts';
import { downloadErrorText, libraryErrorText } from './libraryCalls.ts';
import styles from './TransferButton.module.css';
import { changeTransfer, changeTransfers, isActive, transfers } from './transfers.ts';

/** Shown in the top bar while there are transfers. */
export function TransferButton() {
  const { uploads, downloads } = useStore(transfers);
  const saved = useStore(downloadActivity, ({ items }) => items);
  if (uploads.length + downloads.length + saved.length === 0) return null;
  return (
    <Suspense fallback={null}>
      <TransferMenu uploads={uploads} downloads={downloads} saved={saved} />
    </Suspense>
  );
}

interface Rows {
  uploads: readonly UploadRow[];
  downloads: readonly DownloadRow[];
  saved: readonly DownloadActivity[];
}

function TransferMenu({ uploads, downloads, saved }: Rows) {
  const { t } = useTranslation('fileLibrary');
  const [isOpen, setOpen] = useState(false);
  useEscape(isOpen, () => setOpen(false));
  const saving = saved.filter(({ status }) => status === 'running').length;
  const active = [...uploads, ...downloads].filter(isActive).length + saving;
  const hasFailed = [...uploads, ...downloads].some(({ state }) => state === 'failed');
  return (
    <Popover opened={isOpen} onChange={setOpen} position="bottom-end" width={380} trapFocus returnFocus>
      <Popover.Target>
        <span className={styles.button}>
          <IconButton
            icon={ArrowDownUp}
            label={active ? t('transfers.active', { count: active }) : t('transfers.title')}
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
          />
          {(active > 0 || hasFailed) && <CountBadge isFailure={hasFailed}>{active || '!'}</CountBadge>}
        </span>
      </Popover.Target>
      <Popover.Dropdown aria-modal className={styles.menu} aria-label={t('transfers.title')}>
        <Suspense fallback={<SkeletonRows count={2} />}>
          <TransferList uploads={uploads} downloads={downloads} saved={saved} />
        </Suspense>
      </Popover.Dropdown>
    </Popover>
  );
}

function TransferList({ uploads, downloads, saved }: Rows) {
  const { t } = useTranslation('fileLibrary');
  const finished = [...uploads, ...downloads].filter(({ canDismiss }) => canDismiss);
  const ended = saved.filter(({ status }) => status !== 'running');
  const rows = [
    ...uploads.map((row) => ({ row, element: <Upload key={row.id} row={row} /> })),
    ...downloads.map((row) => ({ row, element: <Download key={row.id} row={row} /> })),
  ].sort((a, b) => urgencyOf(a.row) - urgencyOf(b.row));
  return (
    <>
      <header className={styles.heading}>
        <h2>{t('transfers.title')}</h2>
        {finished.length + ended.length > 0 && (
          <Button
            size="sm"
            variant="quiet"
            onClick={() => {
              ended.forEach(dismissDownload);
              void changeTransfers(
                finished.map(({ id }) => id),
                'dismiss',
              );
            }}
          >
            {t('transfers.dismissFinished')}
          </Button>
        )}
      </header>
      {uploads.length + downloads.length + saved.length === 0 && <Message title={t('transfers.empty')} />}
      <ul className={styles.list}>
        {rows.map(({ element }) => element)}
        {saved.map((item) => (
          <SavedFile key={item.id} item={item} />
        ))}
      </ul>
    </>
  );
}

/** The first number is shown first: a failed transfer must not be hidden below the finished files of a large folder. */
function urgencyOf(row: UploadRow | DownloadRow): number {
  if (row.state === 'failed') return 0;
  if (row.state === 'queued') return 2;
  return row.canDismiss ? 3 : 1;
}

/** After these errors, continuing the upload would fail again. */
const NEXT_ACTIONS: Readonly<Record<string, 'reselect' | 'restart'>> = {
  ENOENT: 'reselect',
  file_library_source_invalid: 'reselect',
  file_library_name_invalid: 'reselect',
  file_library_format_unsupported: 'reselect',
  file_library_file_too_large: 'reselect',
  file_library_source_changed: 'restart',
};

function Upload({ row }: { row: UploadRow }) {
  const { t } = useTranslation('fileLibrary');
  const { id, state, errorCode, checkedBytes, bytes, sizeBytes } = row;
  const nextAction = NEXT_ACTIONS[errorCode ?? ''];
  const hasPercent = state === 'uploading' || state === 'checking' || (state === 'paused' && bytes > 0);
  return (
    <li className={styles.transfer}>
      <ArrowUpFromLine size={16} strokeWidth={1.6} aria-hidden />
      <Facts row={row} percent={hasPercent ? (100 * (checkedBytes ?? bytes)) / sizeBytes : null} />
      <span className={styles.actions}>
        {row.canPause && (
          <IconButton
            icon={Pause}
            size="sm"
            label={t('transfers.pause')}
            onClick={() => void changeTransfer(id, 'pause')}
          />
        )}
        {row.canResume && nextAction && (
          <IconButton
            icon={nextAction === 'restart' ? RotateCw : FolderOpen}
            size="sm"
            label={t(`transfers.${nextAction}`)}
            onClick={() => void changeTransfer(id, nextAction)}
          />
        )}
        {row.canResume && !nextAction && (
          <IconButton
            icon={state === 'failed' ? RotateCw : Play}
            size="sm"
            label={t('transfers.resume')}
            onClick={() => void changeTransfer(id, 'resume')}
          />
        )}
        <EndButton row={row} />
      </span>
    </li>
  );
}

function Download({ row }: { row: DownloadRow }) {
  const { t } = useTranslation('fileLibrary');
  const { id, state, bytes, sizeBytes, canShow } = row;
  return (
    <li className={styles.transfer}>
      <ArrowDownToLine size={16} strokeWidth={1.6} aria-hidden />
      <Facts
        row={row}
        percent={state === 'downloading' && sizeBytes ? (100 * bytes) / sizeBytes : null}
        errorText={downloadErrorText}
      />
      <span className={styles.actions}>
        {canShow && (
          <IconButton
            icon={FolderOpen}
            size="sm"
            label={t('transfers.show')}
            onClick={() => void changeTransfer(id, 'show')}
          />
        )}
        <EndButton row={row} />
      </span>
    </li>
  );
}

/** A picture, a document or an AI result that was saved to a folder of this computer. */
function SavedFile({ item }: { item: DownloadActivity }) {
  const { t, i18n } = useTranslation(['fileLibrary', 'activity']);
  const { status, fileName, title, message, startedAt, path } = item;
  const name = fileName || title;
  const isRunning = status === 'running';
  const state = isRunning ? message : t(`activity:download.${status}`);
  return (
    <li className={styles.transfer}>
      <ArrowDownToLine size={16} strokeWidth={1.6} aria-hidden />
      <div className={styles.facts}>
        {isRunning ? (
          <Progress label={name} percent={null} />
        ) : (
          <span className={styles.name} title={name}>
            {name}
          </span>
        )}
        <span className={styles.details}>{[state, timeAgo(startedAt, i18n.language)].join(' · ')}</span>
      </div>
      <span className={styles.actions}>
        {path && (
          <>
            <IconButton
              icon={ExternalLink}
              size="sm"
              label={t('activity:download.open')}
              onClick={() => void showOutside('open-path', path)}
            />
            <IconButton
              icon={FolderOpen}
              size="sm"
              label={t('transfers.show')}
              onClick={() => void showOutside('open-containing-folder', path)}
            />
          </>
        )}
        {!isRunning && (
          <IconButton icon={X} size="sm" label={t('transfers.dismiss')} onClick={() => dismissDownload(item)} />
        )}
      </span>
    </li>
  );
}

/** Both channels return an error text, or an empty text on success. */
async function showOutside(channel: 'open-path' | 'open-containing-folder', path: string): Promise<void> {
  const failure = await invokeMain(channel, path).catch(messageOf);
  if (failure) addToast({ type: 'error', message: textOf('activity:download.notOpened'), replaceKey: 'file-library' });
}

function EndButton({ row: { id, canCancel, canDismiss } }: { row: UploadRow | DownloadRow }) {
  const { t } = useTranslation('fileLibrary');
  if (!canCancel && !canDismiss) return null;
  const action = canCancel ? 'cancel' : 'dismiss';
  return (
    <IconButton icon={X} size="sm" label={t(`transfers.${action}`)} onClick={() => void changeTransfer(id, action)} />
  );
}

interface FactsProps {
  row: UploadRow | DownloadRow;
  percent: number | null;
  errorText?: (code: string) => string;
}

function Facts({ row, percent, errorText = libraryErrorText }: FactsProps) {
  const { t } = useTranslation('fileLibrary');
  const { fileName, state, sizeBytes, errorCode } = row;
  const size = sizeBytes > 0 && sizeText(sizeBytes);
  const details = [t(`states.${state}`), size, row.boardName].filter(Boolean).join(' · ');
  return (
    <div className={styles.facts}>
      {isActive(row) || percent !== null ? (
        <Progress label={fileName} percent={percent} />
      ) : (
        <span className={styles.name} title={fileName}>
          {fileName}
        </span>
      )}
      <span className={styles.details}>{details}</span>
      {errorCode && state !== 'cancelled' && <span className={styles.failure}>{errorText(errorCode)}</span>}
    </div>
  );
}
