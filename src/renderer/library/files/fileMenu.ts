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

export function fileMenu(file: LibraryFile, commands: FileMenuCommands): MenuGroup[] {
  const { writable, rename, remove, copy, putOnBoard, makeSlides } = commands;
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
    {
      entries: [
        writable && {
          label: textOf('fileLibrary:remove'),
          icon: Trash2,
          shortcut: 'Delete',
          danger: true,
          run: () => remove([file]),
        },
      ],
    },
  ];
}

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
