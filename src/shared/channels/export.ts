/** Saving files, creating PDFs and printing. */
import type { Call } from './form.ts';

/** Where to read the bytes from. If several fields are set, the first one is used. */
export interface DownloadSource {
  assetId?: string | null;
  /** The board that allows the user to read the asset. */
  sharedBoardId?: string | null;
  ownedBoardId?: string | null;
  /** A file of the program, or one that the user has chosen. */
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

export interface PrintRequest {
  /** The complete document, including its CSS rules for pages. */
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
  /** Saves the image in its stored format, regardless of the chosen file extension. */
  'export:save-image-interactive': Call<
    { assetId: string; defaultName?: string | null },
    { success: true; path: string } | Cancelled | Failed
  >;
  'export:page-print-to-pdf': Call<
    Omit<PrintRequest, 'html'> & {
      /** Send a large document as UTF-8 bytes: as a string, it would be copied several times. */
      html: string | Uint8Array;
      defaultName?: string | null;
      /** Answers with `localPath` instead of the bytes. Sending a large PDF to the page and back takes long. */
      toFile?: boolean;
    },
    | {
        success: true;
        /** Empty if the PDF is in a file. */
        base64: string;
        /** A temporary file, as a source for `export:save-download-interactive`. */
        localPath?: string;
        mimeType: 'application/pdf';
        defaultName: string | null;
        size: number;
        readiness: PdfReadiness;
      }
    | Failed
  >;
  'export:page-print': Call<PrintRequest & { landscape?: boolean }, { success: true } | Cancelled | Failed>;
  /** Images are converted to a format that other programs can open. */
  'export:save-download-interactive': Call<DownloadRequest | DownloadSource, DownloadAnswer>;
}
