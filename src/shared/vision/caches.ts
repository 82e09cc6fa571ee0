/** Results that are cached on this computer for an image. The pages choose the keys. */
import type { Point } from '../board/model.ts';
import type { PromptBox, PromptKind, PromptPoint, SurfaceType } from './masks.ts';
import type { VisionFailure } from './modelFiles.ts';
import type { PlaneId, RoomCage } from './roomCage.ts';

/** The position of the image in the square input of the model, in pixels. */
export interface ModelInputRect {
  x: number;
  y: number;
  width: number;
  height: number;
  modelSize: number;
  scale: number;
}

/** The selection of one surface, with the points and boxes from which it was created. */
export interface MaskDraft {
  alphaWidth: number;
  alphaHeight: number;
  alphaBytes: Uint8Array<ArrayBuffer>;
  preprocessMeta?: { naturalWidth: number; naturalHeight: number; drawRect?: ModelInputRect | null };
  prompt: { points: readonly PromptPoint[]; box: (PromptBox & { kind?: PromptKind }) | null };
  perspective?: MaskDraftPerspective | null;
  surfaceType?: SurfaceType | null;
  stats?: { activePixels: number } | null;
}

export interface MaskDraftPerspective {
  cage?: { points: RoomCage };
  cageOrigin?: 'user' | 'auto';
  activePlaneIds?: readonly PlaneId[];
  planeId?: PlaneId;
  /** Four points, which can be outside of the image. */
  planePoints?: readonly Point[];
}

export interface CacheMiss {
  ok: true;
  assetKey: string;
  cacheHit: false;
  reason: string;
}

export type MaskDraftHit = Required<Omit<MaskDraft, 'stats'>> & {
  ok: true;
  assetKey: string;
  cacheHit: true;
  savedAt: string | null;
  stats: { activePixels: number } | null;
};

export interface MaskDraftRequest {
  cacheDomain: 'mask-draft';
  assetKey: string;
}

/** With `promotionSourceSavedAt`, a newer stored draft isn't replaced. */
export type MaskDraftSave = MaskDraftRequest & MaskDraft & { promotionSourceSavedAt?: string | null };

export type MaskDraftSaved =
  | { ok: true; assetKey: string; savedAt: string | null; skipped: true; reason: string }
  | {
      ok: true;
      assetKey: string;
      byteLength: number;
      cacheDir: string;
      generationDir: string;
      savedAt: string;
      skipped: false;
      width: number;
      height: number;
    };

/** A surface that was found by the scene analysis. Positions are from 0 to 1000, relative to the image size. */
export interface AnalysisElement {
  id: string;
  label: string;
  surface: string;
  material?: string;
  displayLabel?: string;
  /** ymin, xmin, ymax, xmax */
  box_2d: readonly [number, number, number, number];
  pin_position: Point;
  sam_prompt: string;
  sam_hint?: string;
  /** The segmentation found no valid area for this surface, so there is no mask. */
  maskUnavailable?: boolean;
}

export type LoadedAnalysisElement = AnalysisElement & { coord: Point; x: number; y: number } & (
    | {
        isMaskAvailable: true;
        maskBytes: Uint8Array<ArrayBuffer>;
        maskFile: string;
        maskUrl: string;
        maskFinalUrl: string;
        maskMimeType: 'image/png';
      }
    | { isMaskAvailable: false; maskUrl: null }
  );

export interface AnalysisRequest {
  cacheDomain?: undefined;
  assetKey: string;
}

export interface AnalysisSave extends AnalysisRequest {
  elements: readonly AnalysisElement[];
  /** PNG files with the ids of their elements. */
  masks?: readonly { id: string; bytes: Uint8Array }[];
  promotionSourceSavedAt?: string | null;
}

export interface AnalysisHit {
  ok: true;
  assetKey: string;
  cacheDir: string;
  cacheHit: true;
  cacheState: 'complete_empty' | 'complete_with_masks';
  elements: readonly LoadedAnalysisElement[];
  savedAt: string | null;
}

export interface AnalysisSaved {
  ok: true;
  assetKey: string;
  cacheDir: string;
  cacheState: 'complete_empty' | 'complete_with_masks' | 'incomplete';
  count: number;
  /** False for an incomplete result, which is never loaded from the cache. */
  durable: boolean;
  reason: string | null;
  savedAt: string | null;
  /** Set if a newer stored result was kept. */
  skipped?: true;
  elements?: readonly LoadedAnalysisElement[];
}

export interface CacheCleared {
  ok: true;
  assetKey: string;
  cleared: boolean;
}

/** Three values per pixel for points and normals, one for the mask. */
export interface GeometryMaps {
  width: number;
  height: number;
  points: Float32Array<ArrayBuffer>;
  normal: Float32Array<ArrayBuffer>;
  mask: Uint8Array<ArrayBuffer>;
}

export interface GeometryRequest {
  assetKey: string;
  /** 16 hexadecimal digits. If the hash differs, nothing is returned. */
  expectedSourceImageHash?: string | null;
}

export interface GeometrySave {
  assetKey: string;
  /** Stored as JSON. */
  geometry: Readonly<Record<string, unknown>>;
  maps: GeometryMaps;
  sourceImageHash?: string | null;
  writeMode?: 'if-absent';
  promotionSourceSavedAt?: string | null;
}

/** Float arrays are transferred as bytes. */
export type GeometryMapBytes = { width: number; height: number } & Record<
  'points' | 'normal' | 'mask',
  Uint8Array<ArrayBuffer>
>;

export type StoredGeometry = Omit<GeometryCacheRecord, 'maps'> & { maps: GeometryMapBytes };

export interface GeometryCacheRecord {
  version: 2;
  assetKey: string;
  savedAt: string | null;
  width: number;
  height: number;
  geometry: Readonly<Record<string, unknown>> | null;
  intrinsicsPx: unknown;
  roomAxis: unknown;
  sourceImageHash: string | null;
  maps: GeometryMaps;
}

export type GeometrySaved =
  | { ok: true; assetKey: string; cacheDir: string; skipped: true; reason: 'existing-cache' }
  | {
      ok: true;
      assetKey: string;
      cacheDir: string;
      generationDir: string;
      height: number;
      mapsByteLength: number;
      savedAt: string;
      skipped: false;
      width: number;
    };

export type CacheAnswer<Answer> = Answer | VisionFailure;
