/** The one way in which pictures reach the canvas and leave it. */
export interface BoardAssets {
  /**
   * The address of a stored picture whose longer side has `size` pixels or a little more, so that showing it small
   * stays cheap. Null when the picture is not there.
   */
  loadAsset(assetId: string, size: PictureSize): Promise<string | null>;
  saveImage(image: Blob): Promise<SavedImage>;
  /** A picture that was copied from a web page; pages themselves cannot read other sites. */
  fetchImage?(url: string): Promise<Blob>;
}

export interface SavedImage {
  assetId: string;
  mimeType: string;
  width: number;
  height: number;
}

/** Few steps, so that a picture is not fetched anew with every turn of the wheel. */
export const PICTURE_SIZES = [128, 512, 1024, 2048, 4096] as const;
export type PictureSize = (typeof PICTURE_SIZES)[number];
export const SMALLEST_PICTURE = PICTURE_SIZES[0];

export function pictureSizeFor(pixels: number): PictureSize {
  return PICTURE_SIZES.find((size) => size >= pixels) ?? 4096;
}
