/** What leaves the program: saved files, PDFs and prints. */
import type { Call } from './form.ts';

/** The first field that is there says where the bytes come from. */
export interface DownloadSource {
  assetId?: string | null;
  /** The board that gives the right to read the asset. */
  sharedBoardId?: string | null;
  ownedBoardId?: string | null;
  /** Of the program's own files, or one that the user chose. */
  localPath?: string | null;
  buffer?: Uint8Array | ArrayBuffer | readonly number[] | null;
  dataUrl?: string | null;
  base64?: string | null;
  url?: string | null;
}

export interface DownloadRequest {
  source: DownloadSource;
  defaultName?: string | null;
  mimeType?: string | null;
}

type Cancelled = { success: false; canceled: true };
type Failed = { success: false; error: string };

export type DownloadAnswer =
  { success: true; path: string; filePath: string; fileName: string; size: number | null } | Cancelled | Failed;

/** `failed` counts the files that could not be saved; the others are in the folder. */
export type FolderDownloadAnswer =
  { success: true; folder: string; saved: number; failed: number } | Cancelled | Failed;

export interface PrintRequest {
  /** The whole document, with its own page rules. */
  html: string;
  scale?: number | null;
}

export interface PdfReadiness {
  timedOut: boolean;
  readyState: string;
  imageCount: number;
  loadedImages: number;
  textLength: number;
}

export interface ExportCalls {
  /** As stored, whatever the chosen name says. */
  'export:save-image-interactive': Call<
    { assetId: string; defaultName?: string | null },
    { success: true; path: string } | Cancelled | Failed
  >;
  'export:page-print-to-pdf': Call<
    PrintRequest & { defaultName?: string | null },
    | {
        success: true;
        base64: string;
        mimeType: 'application/pdf';
        defaultName: string | null;
        size: number;
        readiness: PdfReadiness;
      }
    | Failed
  >;
  'export:page-print': Call<PrintRequest & { landscape?: boolean }, { success: true } | Cancelled | Failed>;
  /** Pictures leave in a form that ordinary programs open. */
  'export:save-download-interactive': Call<DownloadRequest | DownloadSource, DownloadAnswer>;
  /** Several files at once, into a folder that the user chooses. Files that are there already stay. */
  'export:save-downloads-to-folder': Call<{ files: readonly DownloadRequest[] }, FolderDownloadAnswer>;
}
