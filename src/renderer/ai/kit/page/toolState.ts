/**
 * The state of the tool pages. It is kept while the window is open, so that the user loses nothing by changing the
 * page, by a failed run or by an invalid file.
 */

import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { PlainRecord } from '../../../../shared/board/model.ts';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { placeOf } from '../../../platform/pages/navigation.ts';
import { aiJobs, FINISHED_STATUSES } from '../../run/jobs.ts';
import { toolRoute } from '../../tools/registry.ts';
import type { SourcePicture } from '../source/sourcePicture.ts';

export interface ToolState {
  source: SourcePicture | null;
  settings: PlainRecord;
  /** Shown instead of the source: a run or a result from this page, or an entry of the history. */
  shown: ShownResult | null;
  /** The board for the results; null for the history only. Undefined until the user has chosen. */
  boardId?: ProjectId | null;
  /** Changes whenever the settings of a result are restored, so that the page also restores its marks. */
  restoreId?: string;
  /** The settings of the other pictures, by `pictureKey`. */
  otherSettings?: Readonly<Record<string, PlainRecord>>;
}

export type ShownResult =
  | {
      kind: 'run';
      jobId: string;
      boardId: ProjectId | null;
      source: SourcePicture | null;
      /** The picture on the board to which the result is added as a layer. */
      nodeId?: string;
      /** The user has clicked "Try again". The next run of the tool replaces the failed item of this one. */
      isRepeated?: true;
    }
  | { kind: 'made'; assetId: string; boardId: ProjectId | null; source: SourcePicture }
  | { kind: 'entry'; entry: HistoryEntry };

/** These settings belong to the tool. All others, such as texts, belong to the picture that they were chosen for. */
const TOOL_SETTINGS = ['model', 'tier', 'size', 'quality', 'resolution'];

const EMPTY: ToolState = { source: null, settings: {}, shown: null };

const states = createStore<Readonly<Record<string, ToolState>>>(() => ({}));

export function useToolState(tool: string): ToolState {
  return useStore(states, (all) => all[tool] ?? EMPTY);
}

/**
 * The number of runs that are being prepared, by tool, or by picture for tools on a board. Preparing the pictures can take
 * many seconds. If a page or panel forgot this when it is closed, the user could reopen it and pay for the same run twice.
 */
const startCounts = createStore<Readonly<Record<string, number>>>(() => ({}));

export function useIsStarting(key: string): boolean {
  return useStore(startCounts, ({ [key]: count = 0 }) => count > 0);
}

export async function whileStarting<Result>(key: string, start: () => Promise<Result>): Promise<Result> {
  const count = (by: number) => startCounts.setState(({ [key]: before = 0 }) => ({ [key]: before + by }));
  count(1);
  try {
    return await start();
  } finally {
    count(-1);
  }
}

export const readToolState = (tool: string): ToolState => states.getState()[tool] ?? EMPTY;

export function changeToolState(tool: string, changes: Partial<ToolState>): void {
  states.setState({ [tool]: { ...readToolState(tool), ...changes } });
}

/**
 * Opens the page with another picture, or with the current one if `changes` has none. The page still shows its run for the
 * same picture and project, which the user would otherwise start and pay for again.
 */
export function openToolState(tool: string, changes: Partial<Omit<ToolState, 'settings'>>): void {
  const before = readToolState(tool);
  changeToolState(tool, { shown: runOf(before, changes), ...settingsFor(before, changes.source), ...changes });
}

function runOf({ shown, source }: ToolState, next: Partial<ToolState>): ShownResult | null {
  if (shown?.kind !== 'run') return null;
  const isSamePicture = next.source === undefined || pictureKey(next.source) === pictureKey(source);
  const isSamePlace = next.boardId === undefined || next.boardId === shown.boardId;
  // A user who returns to the page wants to see the result or the error, and one who opens the same picture again the picture.
  const isOpenedAgain = next.source !== undefined && next.source !== source;
  return isSamePicture && isSamePlace && !(isOpenedAgain && hasEnded(shown.jobId)) ? shown : null;
}

/**
 * Replaces the picture of an open page. If the results belong to the project of the previous picture, they now belong to the
 * one of the new picture. Otherwise, a photo of one client would be copied to the board of another.
 */
export function replacePicture(tool: string, picked: SourcePicture | null): void {
  const { source, boardId } = readToolState(tool);
  const follows = picked?.boardId && (boardId === undefined || (boardId && boardId === source?.boardId));
  openToolState(tool, { source: picked, ...(follows && { boardId: picked.boardId }) });
}

/** Returns true if the page must not offer the picture for this project: it can be the photo of another client. */
export function isOfOtherProject(source: SourcePicture | null, boardId: ProjectId | null | undefined): boolean {
  return Boolean(boardId && source?.boardId && source.boardId !== boardId);
}

function hasEnded(jobId: string): boolean {
  const { jobs, past } = aiJobs.store.getState();
  return FINISHED_STATUSES.includes((jobs.get(jobId) ?? past.get(jobId))?.status);
}

/** Each picture gets its own settings back. A new one starts without those of the previous picture. */
function settingsFor(
  { source, settings, otherSettings }: ToolState,
  next: SourcePicture | null | undefined,
): Pick<ToolState, 'settings' | 'otherSettings'> {
  const [from, to] = [pictureKey(source), pictureKey(next === undefined ? source : next)];
  const own = otherSettings?.[to];
  // What was chosen before the first picture belongs to it.
  if (from === to || !(source || own)) return { settings };
  const ofTool = Object.fromEntries(Object.entries(settings).filter(([name]) => TOOL_SETTINGS.includes(name)));
  return { settings: { ...own, ...ofTool }, otherSettings: { ...otherSettings, [from]: settings } };
}

/** Replaces the settings of a picture by those of a result, and returns the replaced ones. */
export function restoreToolState(tool: string, changes: Partial<ToolState>): PlainRecord {
  const own = settingsFor(readToolState(tool), changes.source);
  changeToolState(tool, { ...own, ...changes, restoreId: crypto.randomUUID() });
  return own.settings;
}

/** Identifies a picture. The key doesn't change when a picture of a board gets a new layer. */
export function pictureKey(source: SourcePicture | null): string {
  if (!source) return '';
  return source.nodeId ? `${source.boardId}/${source.nodeId}` : source.assetId;
}

/** Returns false if the user has opened another picture on the page since. */
export function isPictureOpen(tool: string, source: SourcePicture | null): boolean {
  return pictureKey(states.getState()[tool]?.source ?? null) === pictureKey(source);
}

/** Returns true while the user sees the progress and the errors of the run on the page of its tool. */
export function isRunShown(tool: string, jobId: string): boolean {
  return isOnPage(tool, jobId) && placeOf(location.hash).route === toolRoute(tool);
}

/** Returns the failed job that the user repeats on the page of the tool. */
export function repeatedJobOf(tool: string): string | null {
  const shown = states.getState()[tool]?.shown;
  return shown?.kind === 'run' && shown.isRepeated ? shown.jobId : null;
}

/** Shows the source again, unless the page already shows something else. */
export function hideRun(tool: string, jobId: string): void {
  if (isOnPage(tool, jobId)) changeToolState(tool, { shown: null });
}

function isOnPage(tool: string, jobId: string): boolean {
  const { shown } = states.getState()[tool] ?? EMPTY;
  return shown?.kind === 'run' && shown.jobId === jobId;
}

/**
 * Shows a result with the settings that it was made with. If the user has changed the settings since `before`, the newer
 * ones are kept. `source` is the same picture in the place where the run has put it.
 */
export function showToolResult(
  tool: string,
  before: Pick<ToolState, 'settings' | 'source'>,
  { settings, shown, source }: Pick<ToolState, 'settings' | 'shown'> & { source?: SourcePicture },
): void {
  const now = states.getState()[tool] ?? EMPTY;
  // The user has opened another picture since. Over that one, "Try again" would send the wrong picture.
  if (!isPictureOpen(tool, before.source)) return;
  changeToolState(tool, { shown, ...(now.settings === before.settings && { settings }), ...(source && { source }) });
}
