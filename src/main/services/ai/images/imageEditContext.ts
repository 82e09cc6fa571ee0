/** A request of the image-edit family while it is prepared for the server. */

import type { ImageEditFeature } from '../../../../shared/ai/imageEditFeaturePolicy.ts';
import type { PixelSize } from '../../../../shared/ai/serverJobStatus.ts';
import { sniffImageKind } from '../../../../shared/assets/imageSignatures.ts';
import type { TeamAiScope } from '../../../../shared/channels/ai.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { RequestAccount } from '../submits/requestAccount.ts';
import { pictureBytes } from './serverReadableAssets.ts';

export interface ImageEditContext {
  jobId?: string;
  tempTaskId?: string;
  boardId?: ProjectId;
  account: RequestAccount;
  teamScope: TeamAiScope | null;
  feature: ImageEditFeature;
  publicEngineName: string;
  engineId?: unknown;
  model?: string;
  requestedProvider?: unknown;
  provider?: unknown;
  prompt?: string;
  providerPrompt?: string;
  requestedAspectRatio?: string;
  requestedSize?: unknown;
  requestedTier?: unknown;
  requestPolicy: LooseRecord;
  img2imgEdit: LooseRecord | null;
  sourceAssetId?: string;
  sourceNodeId?: string;
  sourceMime?: string;
  /** The image that the provider edits, as the window prepared it. */
  source: Uint8Array | null;
  preparedSourceMime?: string;
  /** The size after the EXIF orientation is applied. */
  sourceSize: PixelSize | null;
  references: readonly ReferenceImage[];
}

/** An additional image: a real reference, or a guide that is drawn over the source. */
export interface ReferenceImage extends LooseRecord {
  role: string;
  data: Uint8Array | null;
  mime: string;
}

export async function readReferenceImage(image: unknown, defaultMime: string): Promise<ReferenceImage> {
  const { data, dataUrl, base64, ...facts } = recordOf(image);
  const bytes = await pictureBytes(typeof image === 'string' ? image : data || dataUrl || base64);
  return {
    ...facts,
    role: textOf(facts.role) || 'reference',
    data: bytes,
    mime: (bytes && sniffImageKind(bytes)) || textOf(facts.mime) || textOf(facts.mimeType) || defaultMime,
  };
}
