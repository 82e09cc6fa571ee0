/** Loads and changes the files of one project or of one space. */

import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { codeOf } from '../../../shared/errors/codedError.ts';
import {
  type LibraryCategory,
  type LibraryFile,
  type LibraryList,
  libraryList,
  REMOVED_FILE_DAYS,
  STALE_LIST_CODES,
} from '../../../shared/fileLibrary/libraryFiles.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { slicesOf } from '../../../shared/records/slices.ts';
import { textOf } from '../../locales/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';
import { addToast } from '../../ui/index.ts';
import { categoryCommands } from './categoryCommands.ts';
import { fileLibraryRequest } from './libraryCalls.ts';
import { newestRevision, noteChanged } from './ownRevisions.ts';
import { createRemovalUndo } from './removalUndo.ts';
import { transfers } from './transfers.ts';
import { useChanges } from './useChanges.ts';

/** The server refuses very large requests. */
const CHANGES_PER_REQUEST = 100;

/** The files of one project, or those of all projects of a space. */
export type LibraryPlace = { boardId: ProjectId } | { space: string };

export interface LibraryContent {
  files: LibraryFile[];
  categories: LibraryCategory[];
  writable: boolean;
}

async function readContent(place: LibraryPlace): Promise<LibraryContent> {
  const { items: files, categories, writable } = await readAll(place, 'boardId' in place ? 'list' : 'space');
  return { files, categories, writable };
}

async function readAll(place: LibraryPlace, action: string): Promise<LibraryList> {
  const items: LibraryFile[] = [];
  for (let from = 0; ; ) {
    const page = libraryList.parse(await fileLibraryRequest(action, { ...place, from }));
    items.push(...page.items);
    if (page.next === null) return { ...page, items };
    from = page.next;
  }
}

function endOfRestoring({ updatedAt }: LibraryFile): string {
  return new Date(Date.parse(updatedAt) + REMOVED_FILE_DAYS * 86_400_000).toISOString();
}

export function useLibraryContent(place: LibraryPlace) {
  const [content, reload] = useLoaded(() => readContent(place));
  const arrived = useStore(transfers, (state) => state.arrived);
  const shown = useRef(arrived);
  useEffect(() => {
    if (shown.current === arrived) return;
    shown.current = arrived;
    void reload();
  }, [arrived, reload]);

  useReturnToWindow(reload);

  const change = useChanges(reload);
  const [removalUndo] = useState(createRemovalUndo);
  useEffect(() => removalUndo.followKey(), [removalUndo]);

  return {
    content,
    reload,

    /** Returns false if the same name can be tried again, for example after a connection failure. */
    async rename(file: LibraryFile, name: string): Promise<boolean> {
      let isOutdated = false;
      const isDone = await change(() =>
        changeFiles([file], { action: 'rename', name }).catch((error) => {
          isOutdated = STALE_LIST_CODES.includes(codeOf(error));
          throw error;
        }),
      );
      return isDone || isOutdated;
    },

    async move(files: readonly LibraryFile[], target: { id: string | null; name: string }): Promise<void> {
      const moved = files.filter(({ categoryId }) => categoryId !== target.id);
      if (moved.length === 0) return;
      if (!(await change(() => changeFiles(moved, { action: 'move', categoryId: target.id })))) return;
      addToast({ message: textOf('fileLibrary:movedTo', { count: moved.length, name: target.name }) });
    },

    remove(files: readonly LibraryFile[]): Promise<void> {
      return removalUndo.add({
        count: files.length,
        done: change(() => changeFiles(files, { action: 'remove' })),
        restore: () => void change(() => changeFiles(files, { action: 'restore' })),
      });
    },

    async listRemoved() {
      const removed = await readAll(place, 'removed');
      return removed.items.map((file) => ({ ...file, restoreUntil: endOfRestoring(file) }));
    },

    restore: (file: LibraryFile) => change(() => changeFiles([file], { action: 'restore' })),

    categories: categoryCommands(
      'space' in place ? { ...place, purpose: 'files' } : place,
      content.status === 'ready' ? content.value.categories : [],
      change,
    ),
  };
}

async function changeFiles(files: readonly LibraryFile[], change: object): Promise<void> {
  for (const [boardId, own] of Map.groupBy(files, (file) => file.boardId)) {
    for (const batch of slicesOf(own, CHANGES_PER_REQUEST)) {
      const items = batch.map((file) => ({ id: file.id, expectedRevision: newestRevision(file) }));
      if (items.length === 1) await fileLibraryRequest('item', { boardId, ...items[0], ...change });
      else await fileLibraryRequest('items', { boardId, items, ...change });
      for (const { id, expectedRevision } of items) noteChanged(id, expectedRevision);
    }
  }
}
