import { containsPoint } from '../../../shared/board/geometry/rects.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { photoFrameId, planPhotoDropByDate, type WaitingPhoto } from '../../../shared/board/nodes/boardPhotoDrop.ts';
import { createScene, sizeOf } from '../../board/canvas/scene.ts';
import type { BoardEdit } from '../../board/store/openBoard.ts';

/**
 * Adds photos to the frames of their days. The plan knows only places on the board itself, but nodes in a frame are stored
 * relative to it; without the translation, new photos would cover those that are in a frame already.
 */
export function photoDropEdits(nodes: readonly BoardNode[], photos: readonly WaitingPhoto[]): BoardEdit[] {
  const board = createScene(nodes).items.map(({ node: { parentId: _, ...node }, x, y, width, height }): BoardNode => {
    return { ...node, position: { x, y }, measured: { width, height } };
  });
  const { creates, resizes } = planPhotoDropByDate(board, photos);
  const sizes = new Map(resizes.map(({ nodeId, size }) => [nodeId, size]));
  const frames = [...board, ...creates]
    .filter(({ type }) => type === 'frameNode')
    .map((frame) => ({ ...frame, ...frame.position, ...(sizes.get(frame.id) ?? sizeOf(frame)) }));
  const added = creates.map((node) => {
    const { photoDate } = node.data;
    const isHome = (frame: (typeof frames)[number]) =>
      frame.data.photoDate === photoDate &&
      frame.id.startsWith(photoFrameId(photoDate) ?? '-') &&
      containsPoint(frame, node.position);
    const frame = node.type === 'frameNode' ? undefined : frames.find(isHome);
    if (!frame) return node;
    const position = { x: node.position.x - frame.position.x, y: node.position.y - frame.position.y };
    return { ...node, parentId: frame.id, position };
  });
  const patches = resizes.map(({ nodeId, size }) => ({ id: nodeId, set: { style: { ...size } } }));
  return [
    ...(patches.length ? [{ type: 'nodes.patch' as const, patches }] : []),
    ...(added.length ? [{ type: 'nodes.add' as const, nodes: added }] : []),
  ];
}
