/** Saves results of the history as files. */

import type { DownloadAnswer, DownloadRequest, DownloadSource } from '../../../shared/channels/export.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { HistoryDisplayEntry, HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { invokeMain } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { saveDownload } from '../../platform/downloads/downloadActivity.ts';
import { addToast } from '../../ui/index.ts';
import { nameOfEntry } from './historyList.ts';
import { getHistoryDisplayEntryById } from './historyReads.ts';

/**
 * Types that are missing here, such as `image/png`, get the usual extension that `downloadOf`
 * chooses.
 */
const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'video/quicktime': 'mov',
};

/** Entries of early versions only have a type. */
const KINDS_BY_TYPE: Readonly<Record<string, string>> = { THREED: 'model', VIDEO: 'video', VIDEO_GENERATION: 'video' };

/**
 * The MIME type wins if it names a model or a video, then `resultKind` counts, and the type of the
 * entry is used only if there is no MIME type. So a `THREED` entry with `image/png` and no
 * `resultKind` gives null and is treated as a picture, while `video/mp4` makes a video even of an
 * entry whose `resultKind` is `image`.
 */
function kindOf({ type, resultKind, resultMime }: HistoryEntry): string | null {
  // The slash must follow, but it isn't part of the match. Without a match the empty array leaves
  // `kind` undefined, and the next line decides.
  const [kind] = /^(model|video)(?=\/)/.exec(resultMime ?? '') ?? [];
  return kind ?? (resultKind || (resultMime ? null : (KINDS_BY_TYPE[type] ?? null)));
}

export function isModelEntry(entry: HistoryEntry): boolean {
  return kindOf(entry) === 'model';
}

export function isVideoEntry(entry: HistoryEntry): boolean {
  return kindOf(entry) === 'video';
}

/**
 * Failures end here with a message to the user, so callers can't tell from the promise whether a
 * file was saved.
 */
export async function saveEntry(entry: HistoryEntry): Promise<void> {
  try {
    const saved = isModelEntry(entry) ? await downloadModel(entry) : await saveDownload(downloadOf(entry));
    // A failed answer is thrown so that it takes the same path as an exception. Cancelling is the
    // user's choice and shows no error.
    if (!saved.success && !('canceled' in saved)) throw codedError(saved.error);
  } catch (error) {
    console.warn('[History] a result could not be saved:', codeOf(error) ?? messageOf(error));
    addToast({ type: 'error', message: textOf('history:notSaved') });
  }
}

function downloadOf(entry: HistoryEntry): DownloadRequest {
  const { resultAssetId: assetId, resultMime } = entry;
  // Used if the MIME type is missing or not listed in `EXTENSIONS`.
  const usual = isVideoEntry(entry) ? 'mp4' : 'png';
  const extension = isModelEntry(entry) ? modelFormatOf(entry) : (EXTENSIONS[resultMime ?? ''] ?? usual);
  return { source: { assetId }, defaultName: `${fileNameOf(entry)}.${extension}`, mimeType: resultMime };
}

/** The name contains the date, to distinguish several results of the same tool. */
function fileNameOf(entry: HistoryEntry): string {
  // The Swedish format is year-month-day with hyphens, so the name contains no slashes and sorts
  // by date. An invalid `createdAt` makes `format` throw a RangeError.
  const day = new Intl.DateTimeFormat('sv').format(Date.parse(entry.createdAt));
  return `${nameOfEntry(entry)} ${day}`;
}

type ModelFields = Pick<HistoryDisplayEntry, 'modelFormat' | 'format'> & { options?: unknown };

/**
 * Fields of the entry come before those of its options, and empty values are skipped. The result
 * has no leading dot and is in lower case, so `.FBX` becomes `fbx`. If nothing is named, the
 * format is `glb`.
 */
function modelFormatOf(entry: ModelFields): string {
  const options = (entry.options ?? {}) as ModelFields;
  const named = [entry.modelFormat, entry.format, options.modelFormat, options.format].find(Boolean);
  return named?.toLowerCase().replace(/^\./, '') ?? 'glb';
}

/**
 * The two steps of a model download that reach outside this module, as a parameter so that tests
 * can replace them.
 */
export interface ModelDownloads {
  /** Returns the path of a copy that was converted on this computer. */
  findLocalConvertedModelFn: (taskId: string) => Promise<string | null>;
  save: (request: DownloadRequest) => Promise<DownloadAnswer>;
}

const DOWNLOADS: ModelDownloads = {
  findLocalConvertedModelFn: (taskId) => invokeMain('get-glb-local-path', taskId),
  save: (request) => saveDownload(request),
};

/**
 * Fields of the complete entry override those of the list. If it can't be read or is deleted,
 * `whole` is null, the spread adds nothing, and the download goes on with what the list knows,
 * such as the asset.
 */
async function downloadModel(entry: HistoryEntry): Promise<DownloadAnswer> {
  // The entries of the list don't contain the paths of their files.
  const whole = await getHistoryDisplayEntryById(entry.id).catch(() => null);
  return downloadThreeDHistoryModel({ ...entry, ...whole }, fileNameOf(entry));
}

/**
 * Gets the model from the nearest place that has it: this computer, the account's storage, or the provider that made
 * it.
 */
export async function downloadThreeDHistoryModel(
  model: Partial<Pick<HistoryDisplayEntry, 'taskId' | 'path' | 'resultAssetId' | 'modelUrl' | 'glbUrl'>> & ModelFields,
  fileName: string,
  { findLocalConvertedModelFn, save }: ModelDownloads = DOWNLOADS,
): Promise<DownloadAnswer> {
  const { taskId, path, resultAssetId, modelUrl, glbUrl } = model;
  const format = modelFormatOf(model);
  // These are functions so that a place is only looked up after all earlier ones had nothing or
  // failed. The order of the array is the order of the attempts, and null means that the model has
  // no such place.
  const places: (() => Promise<DownloadSource | null>)[] = [
    async () => {
      const localPath = taskId ? await findLocalConvertedModelFn(taskId) : null;
      return localPath ? { localPath } : null;
    },
    async () => (path ? { localPath: path } : null),
    async () => (resultAssetId ? { assetId: resultAssetId } : null),
    async () => (modelUrl || glbUrl ? { url: modelUrl || glbUrl } : null),
  ];
  // Returned unchanged if no place has a source, so callers get a failed answer and not an
  // exception.
  let failure: DownloadAnswer = { success: false, error: 'three_d_history_download_unavailable' };
  for (const place of places) {
    try {
      const source = await place();
      if (!source) continue;
      // The copy on this computer may have been converted to another format.
      const [, ownFormat] = /\.(glb|fbx|obj)$/i.exec(source.localPath ?? '') ?? [];
      // With the format `fbx`, a local `/converted.glb` is saved as `.glb`, but an asset as
      // `.fbx`, because only a local path shows its own format.
      const answer = await save({ source, defaultName: `${fileName}.${ownFormat?.toLowerCase() ?? format}` });
      // Cancelling ends the loop like a success. Otherwise the next place would start another save
      // that the user has just declined.
      if (answer.success || 'canceled' in answer) return answer;
      // Each failure replaces the one before, so the caller gets the answer of the last place that
      // was tried.
      failure = answer;
    } catch (error) {
      // An exception in the lookup or in saving counts as a failure of this place only, and the
      // loop goes on to the next one.
      failure = { success: false, error: codeOf(error) ?? messageOf(error) };
    }
  }
  return failure;
}
