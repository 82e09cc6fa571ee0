/**
 * The state of the tool pages. It is kept while the window is open, so that the user loses nothing by changing the
 * page, by a failed run or by an invalid file.
 */

import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { isSameValue } from '../../../../shared/board/content/plainValues.ts';
import type { PlainRecord } from '../../../../shared/board/model.ts';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { placeOf } from '../../../platform/pages/navigation.ts';
import { aiJobs, FINISHED_STATUSES } from '../../run/jobs.ts';
import { aiToolOf, toolRoute } from '../../tools/registry.ts';
import type { SourcePicture } from '../source/sourcePicture.ts';

export interface ToolState {
  source: SourcePicture | null;
  settings: PlainRecord;
  /** Shown instead of the source: a run or a result from this page, or an entry of the history. */
  shown: ShownResult | null;
  /** The board for the results; null for the history only. Undefined until the user has chosen. */
  boardId?: ProjectId | null;
  /** Changes whenever the settings of a result are restored. */
  restoreId?: string;
  /** The picture that got the settings of the result, by `pictureKey`. */
  restoredKey?: string;
  /** The settings of the reopened result. They are the same object as `settings` until the user changes those. */
  restoredSettings?: PlainRecord;
  /**
   * The last `restoreId` of each picture, by `pictureKey`. A reopened result has its own selections, but only on its own
   * picture: the unfinished work on all others must stay.
   */
  versions?: Readonly<Record<string, string>>;
  /** The settings that only fit one picture, by `pictureKey`. They return when the user chooses that picture again. */
  pictureSettings?: Readonly<Record<string, PlainRecord>>;
  /** The user's work before the settings of a result were restored. */
  replaced?: ToolState;
  /** The settings of a result that the user has replaced by their earlier work again. */
  undone?: ToolState;
}

/** The part of the state that survives a restart. */
export type SavedToolState = Pick<ToolState, 'source' | 'settings' | 'pictureSettings' | 'replaced'>;

export type ShownResult =
  | {
      kind: 'run';
      jobId: string;
      boardId: ProjectId | null;
      source: SourcePicture | null;
      /** The user has clicked "Try again". The next run of the tool replaces the failed item of this one. */
      isRepeated?: true;
    }
  | { kind: 'made'; assetId: string; boardId: ProjectId | null; source: SourcePicture }
  | { kind: 'entry'; entry: HistoryEntry };

/** The settings of each picture are part of the draft, which must not grow forever. */
const MOST_PICTURES = 100;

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
  const { undone, ...state } = states.getState()[tool] ?? EMPTY;
  // Redo must not discard newer changes.
  const canRedo = undone && !changes.settings && !changes.source;
  states.setState({ [tool]: { ...state, ...(canRedo && { undone }), ...changes } });
}

/**
 * Opens the page with another picture, or with the current one if `changes` has none. The settings are kept, except those
 * that only fit the previous picture. The page still shows its run for the same picture and project, which the user would
 * otherwise start and pay for again.
 */
export function openToolState(tool: string, changes: Partial<Omit<ToolState, 'settings'>>): void {
  const { source } = changes;
  const before = states.getState()[tool] ?? EMPTY;
  const settings = source !== undefined && settingsFor(tool, source, before);
  changeToolState(tool, { shown: runOf(before, changes), ...settings, ...changes });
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

/** Returns the settings for the next picture, and remembers those that only fit the previous one. */
function settingsFor(
  tool: string,
  next: SourcePicture | null,
  state: Omit<ToolState, 'shown'>,
): Pick<ToolState, 'settings' | 'pictureSettings'> {
  const { source, settings } = state;
  if (next?.assetId === source?.assetId || pictureKey(next) === pictureKey(source)) return { settings };
  const { common, pictureSettings } = splitSettings(tool, state);
  const nextSettings = { ...state.pictureSettings?.[pictureKey(next)], ...common };
  return { settings: aiToolOf(tool)?.carrySettings?.(settings, nextSettings) ?? nextSettings, pictureSettings };
}

/** Moves the settings that only fit the current picture to those of the other pictures. */
function splitSettings(
  tool: string,
  { source, settings, pictureSettings = {} }: Omit<ToolState, 'shown'>,
): { common: PlainRecord; pictureSettings: Readonly<Record<string, PlainRecord>> } {
  const names = aiToolOf(tool)?.pictureSettings ?? [];
  const isOfPicture = ([name]: [string, unknown]) => source !== null && (names === 'all' || names.includes(name));
  const entries = Object.entries(settings);
  const previous = Object.fromEntries(entries.filter(isOfPicture));
  const remembered = new Map(Object.entries(pictureSettings));
  remembered.delete(pictureKey(source));
  if (Object.keys(previous).length > 0) remembered.set(pictureKey(source), previous);
  return {
    common: Object.fromEntries(entries.filter((entry) => !isOfPicture(entry))),
    pictureSettings: Object.fromEntries([...remembered].slice(-MOST_PICTURES)),
  };
}

/**
 * Restores the work of the last session. If the page was opened with a result, the user can return to that work with
 * `undoRestore`.
 */
export function fillToolState(tool: string, saved: SavedToolState): void {
  const { source, settings, restoreId, replaced, boardId } = states.getState()[tool] ?? EMPTY;
  if (restoreId) {
    const { pictureSettings } = splitSettings(tool, saved);
    if (!replaced) changeToolState(tool, { pictureSettings, replaced: { ...EMPTY, ...saved } });
  } else if (Object.keys(settings).length === 0) {
    // The page may only know the id of the same picture, but not the board that grants access to it. If it does know the
    // board, the picture is a copy, and the results belong to the copy.
    const isKnown = source !== null && (source.boardId !== null || source.assetId !== saved.source?.assetId);
    const isOutdated = source === null && isOfOtherProject(saved.source, boardId);
    const next = isKnown || isOutdated ? source : saved.source;
    const { pictureSettings = {}, replaced: earlier } = saved;
    // By default, results go to the project that was opened last. For a photo of another project, that would be wrong.
    const place = boardId === undefined && !isKnown && next?.boardId ? { boardId: next.boardId } : {};
    const work = { source: next, pictureSettings, ...place, ...settingsFor(tool, next, saved) };
    changeToolState(tool, { ...work, ...(earlier && { replaced: earlier }) });
  }
}

/** Replaces the settings of a page by those of a result. The user can undo this with `undoRestore`. */
export function restoreToolState(tool: string, changes: Partial<ToolState>): void {
  const replaced = states.getState()[tool];
  const restoreId = crypto.randomUUID();
  const versions = { ...replaced?.versions, ...(changes.source && { [pictureKey(changes.source)]: restoreId }) };
  const restoredKey = pictureKey(changes.source === undefined ? (replaced?.source ?? null) : changes.source);
  const { pictureSettings } = splitSettings(tool, replaced ?? EMPTY);
  const restoredSettings = changes.settings ?? replaced?.settings ?? {};
  const restored = { ...changes, restoreId, restoredKey, restoredSettings, versions };
  changeToolState(tool, { pictureSettings, ...restored, ...(replaced && { replaced }) });
}

/**
 * Returns the work that must survive a restart. A reopened result that the user has only looked at can be opened again, but
 * the unfinished work that it has replaced on the page is stored nowhere else.
 */
export function unfinishedWork(state: ToolState): ToolState {
  let work = state;
  while (work.replaced && work.settings === work.restoredSettings) work = work.replaced;
  return work;
}

/** Brings back the user's work, including its selections. What they have done on other pictures since is kept. */
export function undoRestore(tool: string): void {
  const state = states.getState()[tool];
  if (!state?.replaced) return;
  const { replaced, restoredKey = '' } = state;
  const { common, pictureSettings: before } = splitSettings(tool, replaced);
  const { [restoredKey]: _, ...others } = splitSettings(tool, state).pictureSettings;
  const pictureSettings = { ...others, ...(before[restoredKey] && { [restoredKey]: before[restoredKey] }) };
  const joined = { ...pictureSettings[pictureKey(replaced.source)], ...common };
  // Keep the same object, which tells `unfinishedWork` that the user has only looked at these settings.
  const settings = isSameValue(joined, replaced.settings) ? replaced.settings : joined;
  states.setState({ [tool]: { ...replaced, settings, pictureSettings, shown: null, undone: state } });
}

export function redoRestore(tool: string): void {
  const undone = states.getState()[tool]?.undone;
  if (undone) states.setState({ [tool]: { ...undone, shown: null } });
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
