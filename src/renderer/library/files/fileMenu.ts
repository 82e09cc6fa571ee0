import { Copy, Download, ExternalLink, Eye, LayoutGrid, Pencil, Presentation, Trash2 } from 'lucide-react';
import type { LibraryCategory, LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';
import { libraryViewFormat } from '../../../shared/fileLibrary/viewFormats.ts';
import { textOf } from '../../locales/index.ts';
import type { MenuGroup } from '../../ui/index.ts';
import { openLibraryFile } from './openLibraryFile.ts';
import { canBecomeSlides } from './SlidesFromFile.tsx';
import { downloadFiles, openOutside } from './transfers.ts';

export interface FileMenuCommands {
  writable: boolean;
  rename: (file: LibraryFile) => void;
  remove: (files: readonly LibraryFile[]) => void;
  copy: (files: readonly LibraryFile[]) => void;
  putOnBoard?: ((file: LibraryFile) => void) | undefined;
  makeSlides: (file: LibraryFile) => void;
}

/** If the file is one of several selected files, the menu is for all of them. */
export function fileMenu(file: LibraryFile, selected: readonly LibraryFile[], commands: FileMenuCommands): MenuGroup[] {
  const { writable, rename, remove, copy, putOnBoard, makeSlides } = commands;
  const files = selected.some(({ id }) => id === file.id) ? selected : [file];
  if (files.length > 1) {
    return [
      {
        entries: [
          { label: textOf('fileLibrary:download'), icon: Download, run: () => void downloadFiles(files) },
          { label: textOf('fileLibrary:copyTo'), icon: Copy, run: () => copy(files) },
        ],
      },
      { entries: [writable && removeEntry(() => remove(files))] },
    ];
  }
  return [
    {
      entries: [
        libraryViewFormat(file.name) && {
          label: textOf('fileLibrary:open'),
          icon: Eye,
          run: () => openLibraryFile(file),
        },
        { label: textOf('fileLibrary:openOutside'), icon: ExternalLink, run: () => void openOutside(file) },
        { label: textOf('fileLibrary:download'), icon: Download, run: () => void downloadFiles([file]) },
        putOnBoard && { label: textOf('fileLibrary:putOnBoard'), icon: LayoutGrid, run: () => putOnBoard(file) },
        writable &&
          canBecomeSlides(file) && {
            label: textOf('fileLibrary:makeSlides'),
            icon: Presentation,
            run: () => makeSlides(file),
          },
      ].map((entry) => entry ?? undefined),
    },
    {
      entries: [
        writable && { label: textOf('fileLibrary:rename'), icon: Pencil, shortcut: 'F2', run: () => rename(file) },
        { label: textOf('fileLibrary:copyTo'), icon: Copy, run: () => copy([file]) },
      ],
    },
    { entries: [writable && removeEntry(() => remove([file]))] },
  ];
}

const removeEntry = (run: () => void) => ({
  label: textOf('fileLibrary:remove'),
  icon: Trash2,
  shortcut: 'Delete',
  danger: true,
  run,
});

export function moveMenu(
  categories: readonly LibraryCategory[],
  move: (category: { id: string | null; name: string }) => void,
): MenuGroup[] {
  const none = { id: null, name: textOf('fileLibrary:categories.none') };
  const heading = textOf('fileLibrary:moveTo');
  return [
    { heading, entries: [...categories, none].map(({ id, name }) => ({ label: name, run: () => move({ id, name }) })) },
  ];
}
