/** The office files of each project, as the server lists them, and the data for their cards. */

import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { createDebouncedRun } from '../../../shared/async/debouncedRun.ts';
import type { OfficeFileRecord, OfficeFileRow } from '../../../shared/channels/officeFiles.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { freeName } from '../../../shared/records/texts.ts';
import { invokeMain } from '../../bridge/index.ts';
import { onAccountCleanup } from '../../platform/session/accountCleanup.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';
import { callOffice } from './officeCalls.ts';

interface OfficeFacts {
  /** The version of the file in the list when this was loaded. */
  updatedAt: string | null;
  file: OfficeFileRecord;
  picture: string | null;
}

interface OfficeRows {
  /** Projects whose list is not loaded yet are missing. */
  rowsByBoard: Readonly<Record<string, readonly OfficeFileRow[]>>;
  /** Whether a project has older files that are missing in its list. */
  hasMoreByBoard: Readonly<Record<string, boolean>>;
  /** The key is the file id. Null means that the file was deleted. */
  facts: Readonly<Record<string, OfficeFacts | null>>;
  /** Why the account can't read a file: it was deleted, or is in a project that the account can't open. */
  missing: Readonly<Record<string, 'gone' | 'hidden'>>;
}

/** All cards of a board request the list at the same time, so requests within this time share one read. */
const FRESH_MS = 1_000;
/** The server refuses longer lists. */
const MOST_MISSING = 200;
const NONE: OfficeRows = { rowsByBoard: {}, hasMoreByBoard: {}, facts: {}, missing: {} };

export const officeRows = createStore<OfficeRows>(() => NONE);

const readAt = new Map<string, number>();
const reading = new Set<string>();
/** The files whose absence has to be explained, by project. Their cards appear together, so one request is enough. */
const unexplained = new Map<string, Set<string>>();
const explaining = createDebouncedRun(explainMissing, { delayMs: 50, maxWaitMs: 500 });

onAccountCleanup(() => {
  readAt.clear();
  officeRows.setState(NONE);
});

export async function loadOfficeRows(boardId: ProjectId): Promise<void> {
  readAt.set(boardId, Date.now());
  const { files, more } = await callOffice('office-files:list', { boardId });
  officeRows.setState(({ rowsByBoard, hasMoreByBoard }) => ({
    rowsByBoard: { ...rowsByBoard, [boardId]: files },
    hasMoreByBoard: { ...hasMoreByBoard, [boardId]: more },
  }));
}

/** Returns the titles of all files of this kind in the list that was loaded last. */
export function titlesOfOfficeFiles(boardId: ProjectId, kind: OfficeFileRow['kind']): string[] {
  const rows = memberOf(officeRows.getState().rowsByBoard, boardId) ?? [];
  return rows.filter((row) => row.kind === kind).map(({ title }) => title);
}

/** Returns "Estimate 2" if the project already has an "Estimate". Users could not tell the files apart otherwise. */
export async function freeTitleOfFile(boardId: ProjectId, kind: OfficeFileRow['kind'], title: string): Promise<string> {
  await loadOfficeRows(boardId).catch(() => {}); // Without the list, the file may get the name of an earlier one.
  return freeName(title, titlesOfOfficeFiles(boardId, kind));
}

export function refreshOfficeRows(boardId: ProjectId): void {
  if (Math.abs(Date.now() - (readAt.get(boardId) ?? 0)) < FRESH_MS) return;
  loadOfficeRows(boardId).catch((error: unknown) => {
    // The cards contain the titles, so they can be shown without the list.
    console.warn('[office] the files of a project could not be listed:', codeOf(error));
  });
}

/** Loads the list of a project, and loads it again when the user returns to the window. */
export function useFreshOfficeRows(boardId: ProjectId): void {
  useEffect(() => refreshOfficeRows(boardId), [boardId]);
  useReturnToWindow(() => refreshOfficeRows(boardId));
}

/**
 * Call it when a board opens, so that its cards load missing previews again. Otherwise, a card would have no preview until
 * the next start after a single failed download.
 */
export function retryMissingPictures(): void {
  officeRows.setState(({ facts }) => ({
    facts: Object.fromEntries(Object.entries(facts).filter(([, known]) => known?.picture !== null)),
  }));
}

/** Returns the data for the card of a file: undefined until it is loaded, null if the file was deleted. */
export function useOfficeFacts(boardId: ProjectId, fileId: string): OfficeFacts | null | undefined {
  const rows = useStore(officeRows, ({ rowsByBoard }) => memberOf(rowsByBoard, boardId));
  const facts = useStore(officeRows, (state) => memberOf(state.facts, fileId));
  const row = rows?.find(({ id }) => id === fileId);
  const updatedAt = row?.updatedAt ?? null;
  // Deleted files and those of other projects are not in the list, so load their data to find out.
  const isOutdated = rows !== undefined && (row ? facts?.updatedAt !== updatedAt : facts !== null);
  const readFor = facts?.updatedAt;
  // After a failure, retry when the project's list is loaded again. Otherwise, the card would never get its preview.
  const unansweredFor = facts === undefined ? rows : null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version can be listed while the old one is being read
  useEffect(() => {
    if (isOutdated && fileId) void readFacts(fileId, updatedAt);
  }, [isOutdated, fileId, updatedAt, readFor, unansweredFor]);
  return facts;
}

/** Returns why the file of a card can't be shown. Pass null if it can. */
export function useMissingReason(boardId: ProjectId, fileId: string | null): 'gone' | 'hidden' | undefined {
  const reason = useStore(officeRows, ({ missing }) => (fileId ? memberOf(missing, fileId) : undefined));
  // After a failure, retry when the project's list is loaded again.
  const rows = useStore(officeRows, ({ rowsByBoard }) => memberOf(rowsByBoard, boardId));
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    if (!fileId || reason) return;
    unexplained.set(boardId, (unexplained.get(boardId) ?? new Set()).add(fileId));
    explaining.schedule();
  }, [boardId, fileId, reason, rows]);
  return reason;
}

function explainMissing(): void {
  for (const [boardId, fileIds] of unexplained) {
    const officeFileIds = [...fileIds].slice(0, MOST_MISSING);
    unexplained.delete(boardId);
    invokeMain('sheets:card-targets-deleted', { boardId, officeFileIds }).then(
      (answer) => {
        if (!answer.success) return;
        const reasons = officeFileIds.map((id) => [id, answer.officeFiles.includes(id) ? 'gone' : 'hidden'] as const);
        officeRows.setState(({ missing }) => ({ missing: { ...missing, ...Object.fromEntries(reasons) } }));
      },
      (error: unknown) => console.warn('[office] missing files could not be explained:', messageOf(error)),
    );
  }
}

async function readFacts(fileId: string, updatedAt: string | null): Promise<void> {
  if (reading.has(fileId)) return;
  reading.add(fileId);
  const keep = (facts: OfficeFacts | null) =>
    officeRows.setState((state) => ({ facts: { ...state.facts, [fileId]: facts } }));
  try {
    const { file, previewDataUrl } = await callOffice('office-files:preview', { fileId });
    keep({ updatedAt, file, picture: previewDataUrl });
    // Files that aren't listed yet are read again.
    if (file.kind === 'xlsx' && !previewDataUrl && updatedAt) void drawPicture(fileId, updatedAt);
  } catch (error) {
    if (codeOf(error) === 'office_file_not_found') keep(null);
  } finally {
    reading.delete(fileId);
  }
}

/**
 * The preview of a spreadsheet is drawn when it is saved. On a busy computer, that can take too long, and the card would
 * have no picture until the next save.
 */
async function drawPicture(fileId: string, updatedAt: string): Promise<void> {
  try {
    const { previewDataUrl: picture } = await callOffice('office-files:preview', { fileId, draw: true });
    const facts = memberOf(officeRows.getState().facts, fileId);
    // The card may show a newer version by now.
    if (facts?.updatedAt !== updatedAt) return;
    officeRows.setState((state) => ({ facts: { ...state.facts, [fileId]: { ...facts, picture } } }));
  } catch (error) {
    console.warn('[office] the preview of a spreadsheet could not be drawn:', codeOf(error));
  }
}
