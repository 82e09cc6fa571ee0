import type { Call, Unbuilt } from './form.ts';

/** A file that the user chose. */
export type OpenedFileEntry = {
  name: string;
  /** Lower case, without the dot. */
  ext: string;
  /** The same for all files of one selection. */
  selectionTiming: { selectedAtEpochMs: number };
} & ({ bytes: Uint8Array } | { sourcePath: string });

/**
 * Paths are those of the program's own files, or of files that the user chose. The two openers answer an error text, empty
 * when it went well.
 */
export interface FileCalls {
  'read-local-file': Call<string, { success: true; buffer: Uint8Array } | { success: false; error: string }>;
  'open-containing-folder': Call<string, string>;
  'open-path': Call<string, string>;
  /** Documents are answered by their path and read where they are needed. */
  'open-files': Call<{ imagesOnly?: boolean } | undefined, OpenedFileEntry[]>;
  'open-ppt': Unbuilt;
  'board-document:import-source': Unbuilt;
  'board-document:complete-source': Unbuilt;
  'board-document:convert-presentation': Unbuilt;
  'ppt:stage-local-file': Unbuilt;
  'ppt:create-temp': Unbuilt;
  'ppt:append-temp': Unbuilt;
  'ppt:discard-temp': Unbuilt;
  'ppt:convert-to-pdf': Unbuilt;
}
