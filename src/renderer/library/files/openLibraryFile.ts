/** Opens a file in the built-in viewer if it supports the format, otherwise in the computer's default program. */
import { createStore } from 'zustand/vanilla';
import { libraryViewFormat } from '../../../shared/fileLibrary/viewFormats.ts';
import { type DownloadableFile, openOutside } from './transfers.ts';

export interface ViewedFile extends DownloadableFile {
  /** Photos without a thumbnail get one when they are opened. */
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
