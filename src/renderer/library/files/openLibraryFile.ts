/** Shows a file in the program's own viewer if it can, otherwise in the computer's program for it. */
import { createStore } from 'zustand/vanilla';
import { libraryViewFormat } from '../../../shared/fileLibrary/viewFormats.ts';
import { type DownloadableFile, openOutside } from './transfers.ts';

export interface ViewedFile extends DownloadableFile {
  /** Photos without a card picture get one when they are viewed. */
  hasPreview?: boolean;
}

export const viewedFile = createStore<{ file: ViewedFile | null }>(() => ({ file: null }));

export function openLibraryFile(file: ViewedFile): void {
  if (libraryViewFormat(file.name)) viewedFile.setState({ file });
  else void openOutside(file);
}

export function closeViewedFile(): void {
  viewedFile.setState({ file: null });
}
