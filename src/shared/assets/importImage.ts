/** The request and result of converting an image that a board can't use directly. */

/**
 * "convert" is for formats that boards can't show. "shrink" is for images that are too large, if the user has agreed to
 * reduce them.
 */
export type ImportImageMode = 'convert' | 'shrink';

/**
 * Files that the user chose or dropped are passed by path, so that their content needn't be copied through the page.
 */
export type ImageSource<Bytes = Uint8Array> = { bytes: Bytes } | { filePath: string };

export type PrepareImportImageRequest = ImageSource<Uint8Array | ArrayBuffer> & { mode: ImportImageMode };

export type PrepareImportImageAnswer =
  | {
      ok: true;
      bytes: Uint8Array;
      mimeType: string;
      /** Without the dot. */
      fileExt: string;
      /** The size after applying the image's orientation. */
      width: number;
      height: number;
      sourceBytes: number;
      resultBytes: number;
      /** True if the image was reduced in size. */
      resized: boolean;
    }
  /** Starts with "import_image_". */
  | { ok: false; code: string };
