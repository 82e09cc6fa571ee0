/** What a tool of the AI brings: the request that it makes of its settings. */
import type { PlainRecord } from '../../../shared/board/model.ts';
import type { AiSubmitRequest, AiSubmitResult, RefusedSubmit } from '../../../shared/channels/ai.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { PictureSize } from '../../board/assets/boardAssets.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import type { Generation } from '../run/waitingNode.ts';

export interface ToolRequest {
  /** The ids that every request carries. */
  request: AiSubmitRequest;
  /** As they stand on the board, so that the request can be made again later. */
  settings: PlainRecord;
  source: Generation['source'];
  assets: ReadableAssets;
  invoke: InvokeMain;
}

/** Reads the settings of a tool from a history entry with all its options. */
export type Restore = (entry: HistoryEntry) => PlainRecord;

export type SubmitTool = (request: ToolRequest) => Promise<AiSubmitResult>;

/** The failure of a request that was never sent. */
export const SOURCE_MISSING = 'ai_source_missing';

export interface PictureData {
  /** Without the head of a data address. */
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
  // The server wants a node for every source. Pictures that were chosen on a tool page have none.
  return { ...source, nodeId: source.nodeId || `asset_${source.assetId.slice(0, 24)}` };
}

/** The main process has crashed, possibly after the server accepted the job. */
const CONNECTION_LOST = 'bridge_closed';

/** For channels that reject a request: they do so only before the server is asked. */
export function refusalOf(error: unknown): RefusedSubmit {
  const reason = messageOf(error);
  return { success: false, error: reason, notAccepted: reason !== CONNECTION_LOST };
}
