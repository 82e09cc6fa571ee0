/*
 * Shows a link node in two ways: as a React component and as a painting on a canvas surface. Both
 * read the node through linkOf and put the preview image above the words. The painted form falls
 * back to the general card while it has no image to draw. Opening the node passes its address on
 * to openLink.
 */
import { Link2 } from 'lucide-react';
import { pictureSizeFor } from '../assets/boardAssets.ts';
import { useCanvasState } from '../canvas/CanvasContext.ts';
import { type Brush, drawCovering, drawText } from '../canvas/far/brush.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { cardView } from '../nodes/card/CardNode.tsx';
import { nodeDisplayTitle } from '../nodes/nodeDisplayTitle.ts';
import type { NodeView, NodeViewProps } from '../nodes/nodeView.ts';
import { AssetImage } from '../nodes/picture/PictureNode.tsx';
import styles from './LinkNode.module.css';
import { hostOf, openLink } from './linkCards.ts';
import { linkOf } from './linkOf.ts';

/** The height of the text below the image. */
const WORDS_HEIGHT = 92;
const FILL = { width: '100%', height: '100%' };

function LinkNode({ node, size }: NodeViewProps) {
  // The detail is chosen by the width in device pixels. A card 320 wide at zoom 2 on a display
  // with a pixel ratio of 2 asks for 1280.
  const detail = useCanvasState(({ restZoom }) => pictureSizeFor(size.width * restZoom * devicePixelRatio));
  const { url, previewAssetId, description, siteName } = linkOf(node);
  const title = nodeDisplayTitle(node);
  const site = siteName || hostOf(url);
  return (
    <div className={styles.card}>
      {previewAssetId && (
        <div className={styles.picture}>
          <AssetImage key={previewAssetId} assetId={previewAssetId} detail={detail} style={FILL} name={title} />
        </div>
      )}
      <div className={styles.words}>
        <span className={styles.title}>{title}</span>
        {description && !previewAssetId && <span className={styles.description}>{description}</span>}
        <span className={styles.site}>
          <Link2 size={14} strokeWidth={1.6} aria-hidden />
          {site}
        </span>
      </div>
    </div>
  );
}

function paint(brush: Brush, item: SceneItem): void {
  const { previewAssetId } = linkOf(item.node);
  const picture = previewAssetId && brush.picture(previewAssetId);
  // This covers both a link without a preview image and an image that the brush does not provide.
  if (!picture) {
    cardView.paint(brush, item);
    return;
  }
  const { surface, colors } = brush;
  const { x, y, width, height } = item;
  // A card 272 high leaves 180 for the image. The minimum of 1 keeps the height positive when the
  // card is lower than its words.
  const pictureHeight = Math.max(1, height - WORDS_HEIGHT);
  surface.fillStyle = colors.surface;
  surface.fillRect(x, y, width, height);
  // The clip keeps the covering image out of the words. It must be restored before the text is
  // drawn, because the text lies outside the clipped area.
  surface.save();
  surface.beginPath();
  surface.rect(x, y, width, pictureHeight);
  surface.clip();
  drawCovering(brush, picture, { x, y, width, height: pictureHeight });
  surface.restore();
  const words = { x: x + 12, y: y + pictureHeight + 12, width: Math.max(1, width - 24), height: 36 };
  drawText(brush, { text: nodeDisplayTitle(item.node), fontSize: 13, color: colors.ink }, words);
}

export const linkView: NodeView = { View: LinkNode, paint, open: (_canvas, { node }) => void openLink(node) };
