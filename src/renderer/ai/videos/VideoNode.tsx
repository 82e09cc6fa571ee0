import { Play } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useCanvas, useCanvasState } from '../../board/canvas/CanvasContext.ts';
import { nodeDisplayTitle } from '../../board/nodes/nodeDisplayTitle.ts';
import type { NodeView, NodeViewProps } from '../../board/nodes/nodeView.ts';
import { pictureView } from '../../board/nodes/picture/PictureNode.tsx';
import { pictureOf, turnedBox } from '../../board/nodes/picture/pictureOf.ts';
import styles from './VideoNode.module.css';
import { VideoPlayer } from './VideoPlayer.tsx';
import { togglePlaying, usePlaying } from './videoNodes.ts';

/** In screen pixels. On smaller nodes there is no room for a button, so the video is played with a double-click. */
const SMALLEST = 72;

/** A video on the board. It shows the first frame with a play button, and loads the player when the user starts it. */
function VideoNode(props: NodeViewProps) {
  const { node, size } = props;
  const { t } = useTranslation('video');
  const { assets } = useCanvas();
  const zoom = useCanvasState(({ restZoom }) => restZoom);
  const isSelected = useCanvasState(({ selection }) => selection.nodes.has(node.id));
  const poster = <pictureView.View {...props} />;
  if (usePlaying(node.id)) {
    const assetId = String(node.data.assetId);
    const box = turnedBox(pictureOf(node).turns, size);
    const shown = { assets, assetId, poster, zoom, box, hasControls: isSelected };
    // With the same key, the player would keep showing the old video after it was replaced.
    return <VideoPlayer key={assetId} {...shown} name={nodeDisplayTitle(node)} />;
  }
  const hasRoom = Math.min(size.width, size.height) * zoom >= SMALLEST;
  return (
    <div className={styles.video}>
      {poster}
      <button
        hidden={!hasRoom}
        type="button"
        className={`nodrag nopan ${styles.play}`}
        data-own-pointer
        style={{ transform: `translate(-50%, -50%) scale(${1 / zoom})` }}
        aria-label={t('player.play')}
        title={t('player.play')}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={() => togglePlaying(node.id)}
      >
        <Play size={20} strokeWidth={1.8} fill="currentColor" aria-hidden />
      </button>
    </div>
  );
}

export const videoView: NodeView = { ...pictureView, View: VideoNode, open: (_canvas, { id }) => togglePlaying(id) };
