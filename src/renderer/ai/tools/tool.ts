/** The interface of AI tools: a tool converts its settings to a request. */
import type { PlainRecord } from '../../../shared/board/model.ts';
import type { AiSubmitRequest, AiSubmitResult, RefusedSubmit } from '../../../shared/channels/ai.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { PictureSize } from '../../board/assets/boardAssets.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import type { Generation } from '../run/waitingNode.ts';

export interface ToolRequest {
  /** The ids that every request contains. */
  request: AiSubmitRequest;
  /** The settings as they are saved on the board, so that the request can be repeated later. */
  settings: PlainRecord;
  source: Generation['source'];
  assets: ReadableAssets;
  invoke: InvokeMain;
}

/** Reads the settings of a tool from a history entry with all its options. */
export type Restore = (entry: HistoryEntry) => PlainRecord;

export type SubmitTool = (request: ToolRequest) => Promise<AiSubmitResult>;

/** The error code of a request that was not sent because its source is missing. */
export const SOURCE_MISSING = 'ai_source_missing';

export interface PictureData {
  /** The base64 data, without the prefix of a data URL. */
  data: string;
  mime: string;
}

export async function pictureData(assets: ReadableAssets, assetId: string, size: PictureSize): Promise<PictureData> {
  const address = await assets.loadAsset(assetId, size).catch(() => null);
  const [, mime, data] = /^data:([^;,]+);base64,(.+)$/s.exec(address ?? '') ?? [];
  if (!mime || !data) throw codedError(SOURCE_MISSING);
  return { data, mime };
}

export function requireSource({ source }: Pick<ToolRequest, 'source'>): NonNullable<Generation['source']> {
  if (!source?.assetId) throw codedError(SOURCE_MISSING);
  // The server requires a node id for every source. Pictures that were chosen on a tool page have no node, so an id is
  // derived from the asset.
  return { ...source, nodeId: source.nodeId || `asset_${source.assetId.slice(0, 24)}` };
}

/** The main process has crashed, possibly after the server had accepted the job. */
const CONNECTION_LOST = 'bridge_closed';

/** Converts the error of a rejected call. These channels only reject before the request is sent to the server. */
export function refusalOf(error: unknown): RefusedSubmit {
  const reason = messageOf(error);
  return { success: false, error: reason, notAccepted: reason !== CONNECTION_LOST };
}
