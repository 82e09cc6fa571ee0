/** Brings a picture that a board can't take as it is into a form that it can. */

/** "convert": the board can't show the format. "shrink": the user has accepted a smaller picture. */
export type ImportImageMode = 'convert' | 'shrink';

/** A file that the user chose or dropped is named by its path: its bytes need not pass through the page. */
export type ImageSource<Bytes = Uint8Array> = { bytes: Bytes } | { filePath: string };

export type PrepareImportImageRequest = ImageSource<Uint8Array | ArrayBuffer> & { mode: ImportImageMode };

export type PrepareImportImageAnswer =
  | {
      ok: true;
      bytes: Uint8Array;
      mimeType: string;
      /** Without a dot. */
      fileExt: string;
      /** Of the upright picture. */
      width: number;
      height: number;
      sourceBytes: number;
      resultBytes: number;
      /** Its long side is shorter than that of the source. */
      resized: boolean;
    }
  /** "import_image_…" */
  | { ok: false; code: string };
