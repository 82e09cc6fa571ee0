import type { PixelSize, ServerJobStatus } from '../ai/serverJobStatus.ts';
import type { LooseRecord } from '../records/looseValues.ts';
import type { AssetSaveRequest } from './asset.ts';
import type { Call } from './form.ts';
import type { LayerCalls } from './layers.ts';
import type { OfKnownAccount } from './projectAnswers.ts';

/** Says that a request is made on a team board. */
export interface TeamAiScope {
  ownerScope: 'organization';
  organizationId: string;
  projectId: string;
  boardId: string;
  accountUserId: string;
}

export interface AiSubmitRequest extends OfKnownAccount {
  /** Chosen by the page: the server keeps it, and a repeated submit with it makes no second job. */
  jobId: string;
  /** The waiting node that the page shows. */
  tempTaskId?: string | null;
  boardId?: string | null;
  /** Required on a team board. "text-to-image:submit" takes fields of its own instead. */
  teamScope?: TeamAiScope;
}

/** An accepted job is followed from here on: the job events tell of it. */
export interface AcceptedSubmit extends Partial<Omit<ServerJobStatus, 'success' | 'jobId' | 'status'>> {
  success: true;
  jobId: string;
  status: string;
  serverBacked: true;
  /** The submit failed on its way back, but the server holds the job. */
  recoveredAfterSubmitError?: true;
  /** Image edits only. */
  preparedReferenceImages?: readonly LooseRecord[];
}

export interface RefusedSubmit {
  success: false;
  error: string;
  code?: string;
  message?: string;
  /** False where there is no server to be asked. */
  serverBacked?: boolean;
  /** The server surely holds no such job: the waiting node can go. */
  notAccepted?: boolean;
  /** Nobody could tell whether the server holds the job. */
  acceptanceUnknown?: boolean;
  model?: string;
  details?: unknown;
}

export type AiSubmitResult = AcceptedSubmit | RefusedSubmit;

export interface TextToImageRequest extends AiSubmitRequest {
  prompt: string;
  model: string;
  aspectRatio?: string;
  providerPrompt?: string;
  quality?: string;
  size?: string;
  imageSize?: PixelSize;
  background?: string;
  reasoningEffort?: string;
  normalizedRefImages?: readonly LooseRecord[];
  ownerScope?: 'organization';
  organizationId?: string;
  projectId?: string;
  operationId?: string;
}

export interface ImageRequest extends AiSubmitRequest {
  sourceAssetId?: string | null;
  sourceNodeId?: string | null;
  /** With or without the head of a data address. */
  sourceBase64?: string;
  sourceMime?: string;
}

export interface RenderRequest extends ImageRequest {
  provider?: string;
  model?: string;
  preparedSourceMime?: string;
  refImages?: readonly (string | LooseRecord)[];
  prompt?: string;
  resolution?: string;
  quality?: string;
  engineId?: string;
  engineName?: string;
  img2imgEdit?: LooseRecord;
  requestPolicy?: LooseRecord;
}

export interface MagicEraseRequest extends ImageRequest {
  preparedSourceAssetId?: string | null;
  originalSourceMime?: string;
  preparedSourceMime?: string;
  maskAssetId?: string | null;
  maskBase64?: string;
  maskMime?: string;
  originalSourceAssetId?: string | null;
  originalSourceNodeId?: string | null;
  modelId?: string;
  sizeMode?: string;
  outputFormat?: string;
  dilatePixels?: number;
  dimensions?: PixelSize;
  maskDimensions?: PixelSize;
  originalDimensions?: PixelSize;
  providerImageSize?: PixelSize;
  outputWasDownscaled?: boolean;
  regions?: readonly LooseRecord[];
}

export interface UpscaleRequest extends Omit<ImageRequest, 'sourceBase64'> {
  sourceDataUrl?: string;
  modelId: string;
  optionId: string;
  dimensions?: PixelSize;
}

/** Says at least how large the picture beside it is: a picture of another size was mixed up on its way. */
export interface CropMetadata extends LooseRecord {
  outputSize: PixelSize;
}

export interface TextureRequest extends AiSubmitRequest {
  sourceAssetId: string;
  sourceNodeId: string;
  sourceMime?: string;
  /** What becomes the texture, with or without the head of a data address. */
  selectedCropBase64: string;
  selectedCropMime?: string;
  selectedCropMetadata: CropMetadata;
  /** By which the material is recognized. */
  analysisCropBase64: string;
  analysisCropMime?: string;
  analysisCropMetadata: CropMetadata;
  /** The whole picture, which tells what surface the crop is of. Not for seamless textures: they are whole pictures. */
  analysisContextBase64?: string;
  analysisContextMime?: string;
  analysisContextMetadata?: CropMetadata;
  featureVariant?: string;
  textureFeatureVariant?: string;
  historyType?: string;
  texturePipeline?: string;
  modelId?: string;
  imageNaturalSize?: PixelSize;
  sourceDimensions?: PixelSize;
  /** On a team board, the pictures that are cut out of the source are saved under this draft. */
  draftReferenceMarker?: AssetSaveRequest['draftReferenceMarker'];
}

export type TextureAnswer = AiSubmitResult & {
  materialAnalysis?: unknown;
  selectedCropAssetId?: string;
  /** The server had the job of a repeated request. Team boards only. */
  recoveredExistingJob?: true;
  /** Of a request that needs a server. */
  feature?: string;
};

export type ThreeDView = 'left' | 'back' | 'right';

export interface ThreeDRequest extends AiSubmitRequest {
  /** The front. */
  sourceAssetId: string;
  sourceMime?: string;
  viewAssets?: Partial<Record<ThreeDView, { assetId: string; mime?: string }>> | null;
  sourceNodeId?: string | null;
  modelId?: string;
  dimensions?: PixelSize;
  sourceDimensions?: PixelSize;
  options?: ThreeDOptions;
}

export interface ThreeDOptions {
  texture?: boolean | string;
  quadMesh?: boolean;
  autoSize?: boolean;
  autoScale?: boolean;
  faceLimit?: number | string | null;
  modelVersion?: string;
}

export interface VideoRequest extends AiSubmitRequest {
  /** The start frame, or the first reference picture. */
  sourceAssetId: string;
  endAssetId?: string | null;
  /** Reference pictures after the first. */
  referenceAssetIds?: readonly string[];
  referenceVideoAssetId?: string | null;
  sourceNodeId?: string | null;
  modelId: string;
  /** As `buildVideoRequest` takes them. */
  options: LooseRecord;
  /** What the history shows of the request: mode, duration, resolution and aspect ratio. */
  directorBoard?: LooseRecord;
  promptSummary?: string | null;
}

export type VideoAnswer = AiSubmitResult & {
  /** The server had the job of a repeated request. Team boards only. */
  recoveredExistingJob?: true;
};

export interface SceneAnalysisRequest extends OfKnownAccount {
  feature?: string;
  sourceAssetId?: string | null;
  sourceNodeId?: string | null;
  scene?: string;
  auditTarget?: unknown;
  base64?: string;
  mime?: string;
  opts?: LooseRecord;
  includeMetadata?: boolean;
}

export interface SceneAnalysisFailure {
  __geminiAnalysisError: true;
  error: { code: string; message: string; providerAttempted?: boolean };
}

export interface SegmentationRequest extends OfKnownAccount {
  imageDataUrl: string;
  elements: readonly LooseRecord[];
  imgW: number;
  imgH: number;
}

export interface ProviderInputRequest {
  sourceData: string;
  sourceMime?: string;
  extraImages?: readonly LooseRecord[];
  requestPolicy?: LooseRecord;
}

/** A tile pattern that the window has drawn. */
export interface TileManagerSubmitRequest extends AiSubmitRequest {
  /** See `normalizeTileManagerRequest`. Required on a team board. */
  request?: LooseRecord & { version: 'tile-manager-v1' };
  /** An older name of `request`. */
  snapshot?: LooseRecord;
  resultDataUrl: string;
  ownerScope?: 'organization';
  /** On a team board: the job id. */
  operationId?: string | null;
}

/** A seamless picture that the window has made. */
export interface SeamlessSubmitRequest extends AiSubmitRequest {
  resultDataUrl: string;
  prompt?: string | null;
  sourceAssetId?: string | null;
  sourceNodeId?: string | null;
}

/** A picture whose background the window has removed. */
export interface CutOutResultRequest extends AiSubmitRequest {
  sourceAssetId: string;
  sourceNodeId: string;
  /** A PNG file. */
  resultBytes: Uint8Array;
}

export type LocalResultAnswer =
  | {
      success: true;
      ownerScope?: 'organization';
      organizationId?: string;
      projectId?: string;
      boardId?: string;
      assetId: string;
      historyId: string;
      /** Null on a team board. */
      finalPath: string | null;
      dataUrl?: string;
    }
  | (RefusedSubmit & { status?: string | null });

export interface AiCalls extends LayerCalls {
  'seamless:submit': Call<SeamlessSubmitRequest, LocalResultAnswer>;
  'seamless-pro:submit': Call<OfKnownAccount, RefusedSubmit>;
  'seamless-texture:submit': Call<TextureRequest, TextureAnswer>;
  'texture:submit': Call<TextureRequest, TextureAnswer>;
  'threed:submit': Call<ThreeDRequest, AiSubmitResult>;
  'tile-manager:submit': Call<TileManagerSubmitRequest, LocalResultAnswer>;
  'bg-remove:submit': Call<ImageRequest, AiSubmitResult>;
  'bg-remove:store-result': Call<CutOutResultRequest, LocalResultAnswer>;
  'text-to-image:submit': Call<TextToImageRequest, AiSubmitResult>;
  'magic-erase:submit': Call<MagicEraseRequest, AiSubmitResult>;
  'render:submit': Call<RenderRequest, AiSubmitResult>;
  'detail-edit:prepare-provider-input': Call<ProviderInputRequest, LooseRecord>;
  'video:submit': Call<VideoRequest, VideoAnswer>;
  /** Has nothing to do: "job:list" resumes unfinished videos. */
  'video:recover-pending': Call<
    void,
    { ok: true; scheduled: 0; skipped: true; reason: 'server_job_list_recovery'; serverBacked: true }
  >;
  'upscale:submit': Call<UpscaleRequest, AiSubmitResult>;
  'gemini:analyze': Call<SceneAnalysisRequest, SceneAnalysisFailure | LooseRecord>;
  /** A refusal instead of the list: the account changed. */
  'fal:sam-segment': Call<SegmentationRequest, readonly LooseRecord[] | RefusedSubmit>;
}
