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
}

/**
 * The server rejects an edit in which a guest adds images or documents that are not on the board yet, and the texts of
 * the same paste would be lost with them.
 */
export function clipForGuest(clip: BoardClip, { boardId, canvasId, content }: PasteTarget): BoardClip {
  // Copied here. The items may have been deleted since, and the server still accepts them.
  if (clip.scope?.canvasId === canvasId) return clip;
  const shown = JSON.stringify(content);
  const nodes = clip.nodes.filter((node) => {
    const files = [documentIdOf(node) ?? [], JSON.stringify(node).match(ASSET_IDS) ?? []].flat();
    return files.every((id) => shown.includes(id));
  });
  const ids = new Set(nodes.map(({ id }) => id));
  const edges = clip.edges.filter(({ source, target }) => ids.has(source) && ids.has(target));
  // Without files, there is nothing to copy from another project, which would require an account.
  return { ...clip, boardId, nodes, edges };
}
