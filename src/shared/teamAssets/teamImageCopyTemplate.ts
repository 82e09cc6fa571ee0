/**
 * Describes the board node of a team image that is still being uploaded. It is stored with the image, so that the node
 * looks the same after a restart.
 */
import type { ProjectId } from '../ids.ts';
import { isRecord, type LooseRecord } from '../records/looseValues.ts';
import { isTeamImageMimeType } from './uploadV2Values.ts';

export interface TeamImageCopyTemplate {
  type: 'referenceNode';
  id: string;
  data: LooseRecord & { assetId: string };
  style?: LooseRecord;
  [member: string]: unknown;
}

const MAX_TEMPLATE_LENGTH = 131_072;

/** Returns the same object, because the order of its keys is part of stored hashes. */
export function validateTeamImageCopyTemplate(
  value: unknown,
  expected: { nodeId: string; boardId: ProjectId; assetId: string },
): TeamImageCopyTemplate {
  if (!isTemplateOf(value, expected)) throw new TypeError('team_image_copy_template_invalid');
  return value;
}

/** Applies the template to the node. The id, the position and the asset of the node don't change. */
export function applyTeamImageCopyTemplate<Node extends { id: string; style?: object; data: { assetId: string } }>(
  node: Node & { position: unknown },
  transfer: { copyTemplate?: unknown; nodeId: string; boardId: ProjectId },
) {
  if (!transfer.copyTemplate) return node;
  const { assetId } = node.data;
  const { nodeId, boardId, copyTemplate } = transfer;
  const template = validateTeamImageCopyTemplate(copyTemplate, { nodeId, boardId, assetId });
  return {
    ...template,
    id: node.id,
    position: node.position,
    style: { ...template.style, ...node.style },
    data: { ...node.data, ...template.data, assetId },
  };
}

function isTemplateOf(
  value: unknown,
  { nodeId, boardId, assetId }: { nodeId: string; boardId: ProjectId; assetId: string },
): value is TeamImageCopyTemplate {
  if (!isRecord(value) || value.type !== 'referenceNode' || value.id !== nodeId) return false;
  const { data, style } = value;
  if (!isRecord(data) || (style !== undefined && !isRecord(style))) return false;
  const isSameBoard =
    data.boardId === undefined || data.boardId === null || data.boardId === '' || data.boardId === boardId;
  if (data.assetId !== assetId || !isTeamImageMimeType(data.mimeType) || !isSameBoard) return false;
  return JSON.stringify(value).length <= MAX_TEMPLATE_LENGTH;
}
