/** Validates the final result of an upload and its reference. */
import type { ProjectId } from '../ids.ts';
import { isUuid } from '../records/shapes.ts';
import type { TeamAssetUploadV2Reference, TeamAssetUploadV2Terminal } from './uploadV2Messages.ts';
import {
  isAssetId,
  isExactPlainRecord,
  isRevision,
  isSafeText,
  refuse,
  requireMessage,
  rules,
} from './uploadV2Values.ts';

/**
 * Apart from `assetId`, each field is an optional expectation: when it is undefined, its
 * comparison is skipped.
 */
export interface TerminalContext {
  assetId: string;
  /** The result in the message that contains this one. */
  state?: unknown;
  /**
   * Compared only when `nodeId` is set too, because the expected `refId` needs both.
   */
  boardId?: ProjectId | undefined;
  /** The node or page for which the upload was started. Only one of them is set. */
  nodeId?: string | undefined;
  pageId?: string | undefined;
}

/**
 * Typed as unknown so that `includes` accepts a reason that hasn't been validated yet.
 */
const ABANDON_REASONS: readonly unknown[] = [
  'cancelled',
  'expired',
  'access_revoked',
  'account_deletion',
  'operation_tombstoned',
];

export function boardNodeRefId(boardId: ProjectId, nodeId: string): string {
  return `board:${boardId}:node:${nodeId}`;
}

export function pageImageRefId(pageId: string, assetId: string): string {
  return `page:${pageId}:image:${assetId}`;
}

/** In a final result, the reference also contains the asset. */
export function validateReference(
  value: unknown,
  { boardId, assetId, inTerminal = false }: { boardId?: ProjectId; assetId: string; inTerminal?: boolean },
): TeamAssetUploadV2Reference {
  // The set of keys picks the branch, and `refType` must then agree with it. A record with both
  // `nodeId` and `pageId` fits neither and is refused.
  const code = 'team_asset_upload_v2_reference_invalid';
  const extra = inTerminal ? ['assetId'] : [];
  if (isExactPlainRecord(value, ['refType', 'refId', 'nodeId', ...extra])) {
    const { refType, refId, nodeId } = value;
    const isNode = refType === 'board_node' && isSafeText(nodeId) && isSafeText(refId);
    // Without a board id, `refId` only has to be safe text, because the expected value can't be
    // built.
    if (!isNode || (boardId !== undefined && refId !== boardNodeRefId(boardId, nodeId))) refuse(code);
  } else if (isExactPlainRecord(value, ['refType', 'refId', 'pageId', ...extra])) {
    const { refType, refId, pageId } = value;
    const isPage = refType === 'page_image' && isSafeText(pageId) && isSafeText(refId);
    // The fixed parts and the asset id take 76 characters of `refId`, so its limit of 200 leaves
    // at most 124 for the page id.
    if (!isPage || !isAssetId(assetId) || refId !== pageImageRefId(pageId, assetId)) refuse(code);
  } else refuse(code);
  if (inTerminal && value.assetId !== assetId) refuse(code);
  return value as unknown as TeamAssetUploadV2Reference;
}

export function validateTerminal(value: unknown, context: TerminalContext): TeamAssetUploadV2Terminal {
  const code = 'team_asset_upload_v2_terminal_invalid';
  const { anything } = rules;
  // This step only fixes the set of keys. Which values are allowed depends on the outcome, so they
  // are checked below.
  const terminal = requireMessage<TeamAssetUploadV2Terminal>(
    value,
    { outcome: anything, reasonCode: anything, storeId: anything, stateRevision: anything, reference: anything },
    code,
  );
  const { outcome, reasonCode, storeId, stateRevision } = terminal;
  // Keeps a finalized message from carrying an abandoned result, and the reverse.
  if (context.state !== undefined && outcome !== context.state) refuse(code);
  if (outcome === 'abandoned') {
    // An abandoned upload has no stored document, revision or reference, so these must be null and
    // not merely absent.
    const isEmpty = storeId === null && stateRevision === null && terminal.reference === null;
    if (!isEmpty || !ABANDON_REASONS.includes(reasonCode)) refuse(code);
    return terminal;
  }
  // Revision 0 is valid; negative numbers and fractions are not.
  if (outcome !== 'finalized' || reasonCode !== null || !isRevision(stateRevision)) refuse(code);
  const reference = validateReference(terminal.reference, { assetId: context.assetId, inTerminal: true });
  // An image on a page must have a null `storeId`, while a node of a board needs a UUID.
  const isStored = reference.refType === 'page_image' ? storeId === null : isUuid(storeId);
  if (!isStored || !refersTo(reference, context)) refuse(code);
  return terminal;
}

/**
 * Compares the reference with the node or page the caller expects. With neither set, it accepts
 * both kinds; with a node set, a page reference fails.
 */
function refersTo(reference: TeamAssetUploadV2Reference, { boardId, nodeId, pageId }: TerminalContext): boolean {
  if (nodeId !== undefined) {
    const isNode = reference.refType === 'board_node' && reference.nodeId === nodeId;
    if (!isNode || (boardId !== undefined && reference.refId !== boardNodeRefId(boardId, nodeId))) return false;
  }
  return pageId === undefined || (reference.refType === 'page_image' && reference.pageId === pageId);
}
