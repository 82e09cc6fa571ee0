/** Reads the files of one project or of one space, and changes them. */
import { useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { codeOf } from '../../../shared/errors/codedError.ts';
import {
  type LibraryCategory,
  type LibraryFile,
  libraryList,
  STALE_LIST_CODES,
} from '../../../shared/fileLibrary/libraryFiles.ts';
import { textOf } from '../../locales/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { addToast } from '../../ui/index.ts';
import { fileLibraryRequest, libraryErrorText } from './libraryCalls.ts';
import { transfers } from './transfers.ts';

/** The files of one project, or those of all projects of a space. */
export type LibraryPlace = { boardId: string } | { space: string };

export interface LibraryContent {
  files: LibraryFile[];
  categories: LibraryCategory[];
  writable: boolean;
}

async function readContent(place: LibraryPlace): Promise<LibraryContent> {
  const files: LibraryFile[] = [];
  for (let from = 0; ; ) {
    const page = libraryList.parse(await fileLibraryRequest('boardId' in place ? 'list' : 'space', { ...place, from }));
    files.push(...page.items);
    if (page.next === null) return { files, categories: page.categories, writable: page.writable };
    from = page.next;
  }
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

  /** The list is read again in any case: after a refusal it is probably out of date. */
  async function change(work: () => Promise<unknown>): Promise<boolean> {
    try {
      await work();
      return true;
    } catch (error) {
      const code = codeOf(error);
      const type = STALE_LIST_CODES.includes(code) ? 'warning' : 'error';
      addToast({ type, message: libraryErrorText(code), replaceKey: 'file-library' });
      return false;
    } finally {
      await reload();
    }
  }

  return {
    content,
    reload,

    rename: (file: LibraryFile, name: string) => change(() => changeFiles([file], { action: 'rename', name })),

    async move(files: readonly LibraryFile[], target: { id: string | null; name: string }): Promise<void> {
      const moved = files.filter(({ categoryId }) => categoryId !== target.id);
      if (moved.length === 0) return;
      if (!(await change(() => changeFiles(moved, { action: 'move', categoryId: target.id })))) return;
      addToast({ message: textOf('fileLibrary:movedTo', { count: moved.length, name: target.name }) });
    },

    async remove(files: readonly LibraryFile[]): Promise<void> {
      if (!(await change(() => changeFiles(files, { action: 'remove' })))) return;
      const removed = files.map((file) => ({ ...file, revision: file.revision + 1 }));
      addToast({
        message: textOf('fileLibrary:removed', { count: files.length }),
        replaceKey: 'file-library-removed',
        actions: [
          {
            label: textOf('fileLibrary:undo'),
            onClick: () => void change(() => changeFiles(removed, { action: 'restore' })),
          },
        ],
      });
    },

    createCategory: (boardId: string, name: string) =>
      change(() => fileLibraryRequest('category', { boardId, id: crypto.randomUUID(), action: 'create', name })),
    renameCategory: (boardId: string, { id, revision }: LibraryCategory, name: string) =>
      change(() => fileLibraryRequest('category', { boardId, id, action: 'rename', name, expectedRevision: revision })),
    removeCategory: (boardId: string, { id, revision }: LibraryCategory) =>
      change(() => fileLibraryRequest('category', { boardId, id, action: 'remove', expectedRevision: revision })),
  };
}

export type LibraryCommands = ReturnType<typeof useLibraryContent>;

async function changeFiles(files: readonly LibraryFile[], change: object): Promise<void> {
  for (const [boardId, own] of Map.groupBy(files, (file) => file.boardId)) {
    const items = own.map(({ id, revision }) => ({ id, expectedRevision: revision }));
    if (items.length === 1) await fileLibraryRequest('item', { boardId, ...items[0], ...change });
    else await fileLibraryRequest('items', { boardId, items, ...change });
  }
}
