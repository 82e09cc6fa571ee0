/** The office files of each project, as the server lists them, and the data for their cards. */
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { OfficeFileRecord, OfficeFileRow } from '../../../shared/channels/officeFiles.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { onAccountCleanup } from '../../platform/session/accountCleanup.ts';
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
  /** The key is the file id. Null means that the file was deleted. */
  facts: Readonly<Record<string, OfficeFacts | null>>;
}

/** All cards of a board request the list at the same time, so requests within this time share one read. */
const FRESH_MS = 1_000;
/** Reload regularly, because other people save new versions. */
const LOOK_AGAIN_MS = 20_000;
const NONE: OfficeRows = { rowsByBoard: {}, facts: {} };

export const officeRows = createStore<OfficeRows>(() => NONE);

const readAt = new Map<string, number>();
const reading = new Set<string>();

onAccountCleanup(() => {
  readAt.clear();
  officeRows.setState(NONE);
});

export async function loadOfficeRows(boardId: string): Promise<void> {
  readAt.set(boardId, Date.now());
  const { files } = await callOffice('office-files:list', { boardId });
  officeRows.setState(({ rowsByBoard }) => ({ rowsByBoard: { ...rowsByBoard, [boardId]: files } }));
}

export function refreshOfficeRows(boardId: string): void {
  if (Date.now() - (readAt.get(boardId) ?? 0) < FRESH_MS) return;
  loadOfficeRows(boardId).catch((error: unknown) => {
    // The cards contain the titles, so they can be shown without the list.
    console.warn('[office] the files of a project could not be listed:', codeOf(error));
  });
}

/** Reloads the list of a project regularly while a screen shows it. */
export function useFreshOfficeRows(boardId: string): void {
  useEffect(() => {
    const look = () => document.visibilityState === 'visible' && refreshOfficeRows(boardId);
    look();
    const timer = setInterval(look, LOOK_AGAIN_MS);
    addEventListener('focus', look);
    return () => {
      clearInterval(timer);
      removeEventListener('focus', look);
    };
  }, [boardId]);
}

/** Returns the data for the card of a file: undefined until it is loaded, null if the file was deleted. */
export function useOfficeFacts(boardId: string, fileId: string): OfficeFacts | null | undefined {
  const rows = useStore(officeRows, ({ rowsByBoard }) => rowsByBoard[boardId]);
  const facts = useStore(officeRows, (state) => state.facts[fileId]);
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

async function readFacts(fileId: string, updatedAt: string | null): Promise<void> {
  if (reading.has(fileId)) return;
  reading.add(fileId);
  const keep = (facts: OfficeFacts | null) =>
    officeRows.setState((state) => ({ facts: { ...state.facts, [fileId]: facts } }));
  try {
    const { file, previewDataUrl } = await callOffice('office-files:preview', { fileId });
    keep({ updatedAt, file, picture: previewDataUrl });
  } catch (error) {
    if (codeOf(error) === 'office_file_not_found') keep(null);
  } finally {
    reading.delete(fileId);
  }
}
