/** The one way in which pictures reach the canvas and leave it. */
import type { StoreApi } from 'zustand/vanilla';
import type { ImportImageMode } from '../../../shared/assets/importImage.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { PresentationExtractRequest } from '../../../shared/channels/file.ts';
import type { BoardDocuments } from '../files/boardDocuments.ts';

export interface BoardAssets {
  /**
   * The address of a stored picture whose longer side has `size` pixels or a little more, so that showing it small
   * stays cheap. Null when the picture is not there.
   */
  loadAsset(assetId: string, size: PictureSize): Promise<string | null>;
  /** True while somebody else is still uploading the picture, so that it is worth asking again soon. */
  isArriving?(assetId: string): boolean;
  /** For a small copy that can't be decoded: the next one is made anew. */
  discardPreview?(assetId: string): void;
  /** For the node that will show it. Once this answers, the picture is safe on this computer; its upload follows. */
  saveImage(image: Blob, node: PictureNodePlace): Promise<SavedImage>;
  /** Runs what brings pictures in; the window stays open for it. */
  bringIn?<Result>(work: () => Promise<Result>): Promise<Result>;
  /** A picture that was copied from a web page; pages themselves cannot read other sites. */
  fetchImage?(url: string): Promise<Blob>;
  /** Makes a picture that a board can hold from one that it can't. Null when that is impossible. */
  prepareImage?(image: Blob, mode: ImportImageMode): Promise<Blob | null>;
  uploads?: PictureUploads;
  /** A stored file as it is. Fails when it cannot be had now. */
  readFile?(assetId: string): Promise<Blob>;
  /** Where a stored video can be played. It is loaded in parts, as they are needed. */
  mediaAddress?(assetId: string): Promise<string | null>;
  /** A stored presentation as PDF. Fails where only the program itself can convert a copy of the file. */
  convertPresentation?(request: PresentationExtractRequest): Promise<ArrayBuffer>;
  documents?: BoardDocuments;
}

export interface PictureNodePlace extends Rect {
  id: string;
}

/** "waiting" goes on by itself, "failed" when somebody asks for it. */
export type PictureUploadState = 'uploading' | 'waiting' | 'failed';

export interface PictureUploads {
  /** By asset: the pictures that are on this computer alone. */
  readonly store: StoreApi<ReadonlyMap<string, PictureUploadState>>;
  retry(assetId: string): void;
}

export interface SavedImage {
  assetId: string;
  mimeType: string;
}

/** Few steps, so that a picture is not fetched anew with every turn of the wheel. */
export const PICTURE_SIZES = [128, 512, 1024, 2048, 4096] as const;
export type PictureSize = (typeof PICTURE_SIZES)[number];
export const SMALLEST_PICTURE = PICTURE_SIZES[0];

export function pictureSizeFor(pixels: number): PictureSize {
  return PICTURE_SIZES.find((size) => size >= pixels) ?? 4096;
}
