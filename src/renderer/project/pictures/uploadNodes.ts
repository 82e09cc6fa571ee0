/** Finds the nodes of uploaded images on the board. */
import type { OpenBoard } from '../../board/store/openBoard.ts';
import type { Upload } from './pictureUploads.ts';

export type UploadNodes = ReturnType<typeof createUploadNodes>;

export function createUploadNodes(board: OpenBoard) {
  const nodesNow = () => board.store.getState().content.nodes;
  return {
    hasNode: (nodeId: string): boolean => nodesNow().some(({ id }) => id === nodeId),

    assetIds: (): ReadonlySet<unknown> => new Set(nodesNow().map(({ data }) => data.assetId)),

    /** Returns true if the board has the node, or another one with the same image. */
    isShown: ({ nodeId, assetId }: Pick<Upload, 'nodeId' | 'assetId'>): boolean =>
      nodesNow().some(({ id, data }) => id === nodeId || data.assetId === assetId),

    /**
     * Returns false if the server would never confirm the upload: its node was deleted or got another image. A copy of the
     * node needs the image only until the server has it.
     */
    isNeeded(upload: Upload): boolean {
      const nodes = nodesNow();
      const node = nodes.find(({ id }) => id === upload.nodeId);
      // Crops, masks and previews are stored in other fields of the node.
      const isInNode = node !== undefined && JSON.stringify(node.data).includes(upload.assetId);
      if (isInNode) upload.isAwaited = false;
      if (isInNode || upload.isAwaited) return true;
      return upload.state !== 'stored' && nodes.some(({ data }) => data.assetId === upload.assetId);
    },
  };
}
