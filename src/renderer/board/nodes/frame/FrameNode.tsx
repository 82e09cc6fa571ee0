import { useTranslation } from 'react-i18next';
import { useCanvas, useCanvasState } from '../../canvas/CanvasContext.ts';
import { type Brush, drawText } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import styles from './FrameNode.module.css';
import { frameColourOf } from './frameColours.ts';

function FrameNode({ node }: NodeViewProps) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const isNaming = useCanvasState(({ editing }) => editing === node.id);
  const label = typeof node.data.label === 'string' ? node.data.label : '';
  const rename = (next: string) => {
    canvas.write(null);
    if (next.trim() === label) return;
    canvas.edit([{ type: 'nodes.patch', patches: [{ id: node.id, set: { data: { label: next.trim() } } }] }]);
  };
  return (
    <div className={styles.frame} style={{ '--frame': frameColourOf(node.data) } as React.CSSProperties}>
      <div className={styles.caption} data-node-caption>
        {isNaming ? (
          <input
            className={styles.name}
            defaultValue={label}
            maxLength={80}
            aria-label={t('frame.name')}
            data-own-escape
            data-own-pointer
            // biome-ignore lint/a11y/noAutofocus: the name is asked for
            autoFocus
            onFocus={(event) => event.currentTarget.select()}
            onBlur={(event) => rename(event.currentTarget.value)}
            onKeyDown={(event) => {
              event.stopPropagation();
              if (event.nativeEvent.isComposing) return;
              if (event.key === 'Enter') event.currentTarget.blur();
              if (event.key === 'Escape') canvas.write(null);
            }}
          />
        ) : (
          <span>{label || t('frame.unnamed')}</span>
        )}
      </div>
    </div>
  );
}

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colours, scale } = brush;
  const { x, y, width, height, node } = item;
  surface.fillStyle = frameColourOf(node.data) || colours.surface;
  surface.globalAlpha *= frameColourOf(node.data) ? 0.14 : 1;
  surface.fillRect(x, y, width, height);
  surface.globalAlpha = 1;
  surface.strokeStyle = colours.outline;
  surface.lineWidth = 1 / scale;
  surface.strokeRect(x, y, width, height);
  // The name keeps its size in the window, so it can be read on a board seen from afar.
  const fontSize = 12 / scale;
  if (width > fontSize * 5) {
    const name = { x, y: y - fontSize * 1.8, width, height: fontSize * 1.4 };
    drawText(brush, { text: String(node.data.label ?? ''), fontSize, colour: colours.muted }, name);
  }
}

export const frameView: NodeView = { View: FrameNode, paint, isWritable: () => true };
