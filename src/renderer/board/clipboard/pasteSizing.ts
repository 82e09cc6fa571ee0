/** Gives pasted nodes the proportions of their image. */
import type { BoardNode, PlainRecord, Size } from '../../../shared/board/model.ts';
import { fittedSize, type LoadNaturalSize } from '../../../shared/board/nodes/placement.ts';

const DEFAULT_PASTED_SIZE: Size = { width: 320, height: 320 };
const LONGEST_SIDE = 360;

export interface PasteSizing {
  nodes: readonly BoardNode[];
  /** Returns the URL of a stored image, or null if it does not exist. */
  resolveAsset: (assetId: string) => Promise<string | null>;
  createImage?: () => HTMLImageElement;
  makeData?: (node: BoardNode) => PlainRecord;
  prepareTableNode?: (node: BoardNode) => BoardNode;
  /** Throws if the paste was canceled, for example because another account signed in. */
  session?: { assertCurrent: () => void };
}

/**
 * Loads all the marked pictures at the same time and then builds the nodes in a second pass.
 * Unmarked nodes, and marked ones without a string `assetId`, keep their style.
 */
export async function prepareNodesForPaste({
  nodes,
  resolveAsset,
  createImage = () => new Image(),
  makeData = ({ data }) => data,
  prepareTableNode = (node) => node,
  session,
}: PasteSizing): Promise<BoardNode[]> {
  const loadNaturalSize: LoadNaturalSize = async (address) => {
    const image = createImage();
    image.src = address;
    await image.decode();
    return { width: image.naturalWidth, height: image.naturalHeight };
  };
  const sizeOfPicture = async (assetId: string): Promise<Size> => {
    // Both failures become null, so one missing or undecodable image gets 320 by 320 instead of
    // rejecting the whole paste.
    const address = await resolveAsset(assetId).catch(() => null);
    const natural = address && (await loadNaturalSize(address).catch(() => null));
    // It is checked after the awaits, when the session may have changed. It stands outside the
    // catches, so its error rejects the paste.
    session?.assertCurrent();
    return natural ? fittedSize(natural, LONGEST_SIDE) : DEFAULT_PASTED_SIZE;
  };
  const styles = await Promise.all(
    nodes.map(async ({ style, data, _needsResize }) => {
      const isMarked = _needsResize === true || data._needsResize === true;
      return isMarked && typeof data.assetId === 'string'
        ? { ...style, ...(await sizeOfPicture(data.assetId)) }
        : style;
    }),
  );
  // `Promise.all` keeps the order of the nodes, so the index finds the right style. `makeData`
  // already sees the new size, and `prepareTableNode` gets the finished node.
  return nodes.map(({ _needsResize: _, ...node }, index) => {
    const style = styles[index];
    const sized = { ...node, ...(style && { style }) } as BoardNode;
    return prepareTableNode({ ...sized, data: makeData(sized) });
  });
}
