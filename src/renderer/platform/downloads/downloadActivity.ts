/** Files that are saved through a save dialog, as shown in the list of transfers. */

import { createStore } from 'zustand/vanilla';
import type { DownloadAnswer, DownloadRequest, DownloadSource } from '../../../shared/channels/export.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { textOf as asText, isRecord, listOf, parsedJson, recordOf } from '../../../shared/records/looseValues.ts';
import { currentExpectedUserId, type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { holdWindowDuring } from '../closing/holdWindowDuring.ts';
import { showSaveFailure } from './saveFailures.ts';

export type DownloadStatus = 'running' | 'success' | 'failed';

export interface DownloadActivity {
  id: string;
  /** Identifies the download in the list of entries that the user has removed. */
  sourceKey: string;
  kind: 'download';
  status: DownloadStatus;
  title: string;
  message: string;
  fileName: string | null;
  mimeType: string | null;
  nodeId: string | null;
  historyId: string | null;
  boardId: ProjectId | null;
  assetId: string | null;
  meta: { sourceType: 'asset' | 'url' | 'local' | 'buffer'; origin: string | null };
  startedAt: number;
  /** The path of the saved file. It is only known until the program closes. */
  path?: string;
}

/** What the list shows about a download, in addition to what the main process needs. */
export interface DownloadPayload extends DownloadRequest {
  title?: string;
  nodeId?: string | null;
  historyId?: string | null;
  boardId?: ProjectId | null;
  assetId?: string | null;
  origin?: string | null;
}

interface StoredActivity {
  items: readonly DownloadActivity[];
  dismissedSourceKeys: readonly string[];
}

const MOST_ITEMS = 30;
const STATUSES = ['success', 'failed'] as const;

const keyOf = (userId: string) => `sorn.downloads.${userId}`;

export const downloadActivity = createStore<StoredActivity>(() => ({ items: [], dismissedSourceKeys: [] }));

export function buildDownloadActivity(download: {
  id: string;
  payload: DownloadPayload;
  status: DownloadStatus;
  patch?: Partial<DownloadActivity>;
}): DownloadActivity {
  const { id, payload, status, patch } = download;
  const { source, defaultName = null, mimeType = null, nodeId = null, historyId = null, boardId = null } = payload;
  return {
    id,
    sourceKey: `download:${id}`,
    kind: 'download',
    status,
    title: payload.title ?? defaultName ?? '',
    message: textOf('activity:download.runningMessage'),
    fileName: defaultName,
    mimeType,
    nodeId,
    historyId,
    boardId,
    assetId: payload.assetId ?? source.assetId ?? null,
    meta: { sourceType: sourceTypeOf(source), origin: payload.origin ?? null },
    startedAt: Date.now(),
    ...patch,
  };
}

function sourceTypeOf({ assetId, url, localPath }: DownloadSource): DownloadActivity['meta']['sourceType'] {
  if (assetId) return 'asset';
  if (url) return 'url';
  return localPath ? 'local' : 'buffer';
}

/** Returns an empty list if nothing was stored or if it cannot be read. */
export function readDownloadActivity(userId = currentExpectedUserId()): StoredActivity {
  try {
    const stored = recordOf(parsedJson((userId && localStorage.getItem(keyOf(userId))) || '{}'));
    const items = listOf(stored.items).flatMap((entry) => normalized(entry) ?? []);
    return {
      items: items.sort((a, b) => b.startedAt - a.startedAt),
      dismissedSourceKeys: listOf(stored.dismissedSourceKeys).map(asText).filter(Boolean),
    };
  } catch {
    return { items: [], dismissedSourceKeys: [] };
  }
}

/** Returns null for downloads that were still running when the window closed, because their result is unknown. */
function normalized(entry: unknown): DownloadActivity | null {
  if (!isRecord(entry)) return null;
  const { id, title, fileName, startedAt } = entry;
  const status = STATUSES.find((known) => known === entry.status);
  if (!asText(id) || !status || typeof startedAt !== 'number') return null;
  const payload = { source: {}, title: asText(title), defaultName: asText(fileName) || null };
  return buildDownloadActivity({ id: asText(id), payload, status, patch: { startedAt } });
}

/** Shows the stored downloads, and from then on also those of other windows. Returns the function that stops it. */
export function followDownloads(userId: string): () => void {
  downloadActivity.setState(readDownloadActivity(userId));
  const onStorage = ({ key }: StorageEvent) => {
    if (key === keyOf(userId)) downloadActivity.setState(withOtherWindows(downloadActivity.getState()));
  };
  addEventListener('storage', onStorage);
  return () => removeEventListener('storage', onStorage);
}

/** All windows store their downloads in the same list. */
function withOtherWindows({ items, dismissedSourceKeys }: StoredActivity): StoredActivity {
  const stored = readDownloadActivity();
  const dismissed = new Set([...stored.dismissedSourceKeys, ...dismissedSourceKeys]);
  const byId = new Map([...stored.items, ...items].map((item) => [item.id, item]));
  return {
    items: [...byId.values()]
      .filter(({ sourceKey }) => !dismissed.has(sourceKey))
      .sort((a, b) => b.startedAt - a.startedAt),
    dismissedSourceKeys: [...dismissed],
  };
}

function change(next: StoredActivity): void {
  const all = withOtherWindows(next);
  const items = all.items.slice(0, MOST_ITEMS);
  const dismissedSourceKeys = all.dismissedSourceKeys.slice(-MOST_ITEMS);
  downloadActivity.setState({ items, dismissedSourceKeys });
  const userId = currentExpectedUserId();
  if (!userId) return;
  // Paths are not stored: they are only valid until the program closes.
  const stored = { items: items.map(({ path: _path, ...item }) => item), dismissedSourceKeys };
  try {
    localStorage.setItem(keyOf(userId), JSON.stringify(stored));
  } catch {
    // If the storage is full, the new entries are missing after a restart.
  }
}

function put(item: DownloadActivity): void {
  const { items, dismissedSourceKeys } = downloadActivity.getState();
  if (dismissedSourceKeys.includes(item.sourceKey)) return;
  change({ items: [item, ...items.filter(({ id }) => id !== item.id)], dismissedSourceKeys });
}

export function dismissDownload({ sourceKey }: Pick<DownloadActivity, 'sourceKey'>): void {
  const { items, dismissedSourceKeys } = downloadActivity.getState();
  change({
    items: items.filter((item) => item.sourceKey !== sourceKey),
    dismissedSourceKeys: [...dismissedSourceKeys, sourceKey],
  });
}

/** Adds a file that was saved without `saveDownload`. */
export function noteSavedFile(payload: DownloadPayload, saved: { fileName: string; path: string }): void {
  put(buildDownloadActivity({ id: crypto.randomUUID(), payload, status: 'success', patch: saved }));
}

/**
 * Asks the user for a place, saves the file and shows the progress in the list. Returns how it ended. If the file can't be
 * saved at this place, the user is told so, and the answer is the same as after canceling.
 */
export async function saveDownload(
  payload: DownloadPayload,
  { invoke = invokeMain }: { invoke?: InvokeMain } = {},
): Promise<DownloadAnswer> {
  const { source, defaultName, mimeType } = payload;
  const running = buildDownloadActivity({ id: crypto.randomUUID(), payload, status: 'running' });
  put(running);
  const end = (patch: Partial<DownloadActivity>) => put({ ...running, ...patch });
  try {
    const saving = invoke('export:save-download-interactive', {
      source,
      ...(defaultName != null && { defaultName }),
      ...(mimeType != null && { mimeType }),
    });
    const answer = await holdWindowDuring(saving);
    if (answer.success) end({ status: 'success', fileName: answer.fileName, path: answer.path });
    else if ('canceled' in answer) forget(running);
    else {
      end({ status: 'failed' });
      if (await showSaveFailure(answer.error)) return { success: false, canceled: true };
    }
    return answer;
  } catch (error) {
    end({ status: 'failed' });
    throw error;
  }
}

function forget({ id }: DownloadActivity): void {
  const { items, dismissedSourceKeys } = downloadActivity.getState();
  change({ items: items.filter((item) => item.id !== id), dismissedSourceKeys });
}
