/** Removes what guests can't add to a board from copied items. */
import type { BoardContent } from '../../../shared/board/model.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import type { BoardClip } from '../../board/clipboard/boardClip.ts';
import { documentIdOf } from '../../board/clipboard/prepareNodes.ts';

const ASSET_IDS = /(?<![0-9a-f])[0-9a-f]{64}/g;

interface PasteTarget {
  boardId: ProjectId;
  canvasId: BoardId;
  content: BoardContent;
  /** Documents whose cards somebody else has removed from this board. */
  removedDocuments: ReadonlySet<string>;
}

/**
 * Leaves out images and documents that are not on the board yet. The server would remove them right after the paste, and the
 * guest would not know why.
 */
export function clipForGuest(clip: BoardClip, target: PasteTarget): BoardClip {
  const { boardId, canvasId, content, removedDocuments } = target;
  const shown = JSON.stringify(content);
  // The items may have been deleted since. The server still accepts them, except for documents that others have removed.
  const isCopiedHere = clip.scope?.canvasId === canvasId;
  const nodes = clip.nodes.filter((node) => {
    const documents = [documentIdOf(node) ?? []].flat();
    const files = isCopiedHere
      ? documents.filter((id) => removedDocuments.has(id))
      : [...documents, ...(JSON.stringify(node).match(ASSET_IDS) ?? [])];
    return files.every((id) => shown.includes(id));
  });
  if (isCopiedHere && nodes.length === clip.nodes.length) return clip;
  const ids = new Set(nodes.map(({ id }) => id));
  const edges = clip.edges.filter(({ source, target }) => ids.has(source) && ids.has(target));
  // Without files, there is nothing to copy from another project, which would require an account.
  return { ...clip, boardId, nodes, edges };
}
