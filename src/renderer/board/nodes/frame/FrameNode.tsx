import { ViewportPortal } from '@xyflow/react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useCanvas, useCanvasState } from '../../canvas/CanvasContext.ts';
import { type Brush, drawText } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { matchesShortcut } from '../../keyboard/shortcuts.ts';
import type { NodeView, NodeViewProps } from '../nodeView.ts';
import styles from './FrameNode.module.css';
import { type FrameData, frameColorOf, frameOf } from './frameOf.ts';

function FrameNode({ node }: NodeViewProps) {
  const { t } = useTranslation('canvas');
  const isNaming = useCanvasState(({ editing }) => editing === node.id);
  const label = frameOf(node).label;
  return (
    <div className={styles.frame} style={{ '--frame': frameColorOf(node) } as React.CSSProperties}>
      {isNaming ? (
        <NameAboveItems nodeId={node.id} label={label} />
      ) : (
        <div className={styles.caption} data-node-caption>
          <span>{label || t('frame.unnamed')}</span>
        </div>
      )}
    </div>
  );
}

/** The frame is below other items, so a photo at its top edge would hide the name while it is typed. */
function NameAboveItems(props: { nodeId: string; label: string }) {
  const item = useCanvasState(({ scene }) => scene.byId.get(props.nodeId));
  if (!item) return null;
  const { x, y, width } = item;
  return (
    <ViewportPortal>
      <div className={styles.aboveItems} style={{ width, transform: `translate(${x}px,${y}px)` }}>
        <div className={styles.caption}>
          <NameField {...props} />
        </div>
      </div>
    </ViewportPortal>
  );
}

/** Saves the name at every input event, because a click on the board removes the field without a blur event. */
function NameField({ nodeId: id, label }: { nodeId: string; label: string }) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const [{ before, merge }] = useState(() => ({ before: label, merge: crypto.randomUUID() }));
  const rename = (next: string) => {
    const data = { label: next.trim() } satisfies Partial<FrameData>;
    canvas.edit([{ type: 'nodes.patch', patches: [{ id, set: { data } }] }], { merge });
  };
  return (
    <input
      className={styles.name}
      defaultValue={before}
      placeholder={t('frame.unnamed')}
      maxLength={80}
      aria-label={t('frame.name')}
      data-own-escape
      data-own-pointer
      // biome-ignore lint/a11y/noAutofocus: the name is asked for
      autoFocus
      onFocus={(event) => event.currentTarget.select()}
      onChange={(event) => rename(event.currentTarget.value)}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.nativeEvent.isComposing) return;
        // Until a name is typed, undo removes the new frame instead of changing the empty text field.
        if (event.currentTarget.value === before && matchesShortcut(event.nativeEvent, 'Mod+Z')) {
          canvas.editText(null);
          void canvas.board.undo();
        }
        // Keep the first name of a frame, because Escape also finishes all other texts on the board.
        if (event.key === 'Escape' && before && event.currentTarget.value !== before) rename(before);
        if (event.key === 'Escape' || event.key === 'Enter') canvas.editText(null);
      }}
    />
  );
}

function paint(brush: Brush, item: SceneItem): void {
  const { surface, colors, scale } = brush;
  const { x, y, width, height, node } = item;
  surface.fillStyle = frameColorOf(node) || colors.surface;
  surface.globalAlpha *= frameColorOf(node) ? 0.14 : 1;
  surface.fillRect(x, y, width, height);
  surface.globalAlpha = 1;
  surface.strokeStyle = colors.outline;
  surface.lineWidth = 1 / scale;
  surface.strokeRect(x, y, width, height);
  // The name has the same size on the screen at every zoom, so that it stays readable.
  const fontSize = 12 / scale;
  if (width > fontSize * 5) {
    const name = { x, y: y - fontSize * 1.8, width, height: fontSize * 1.4 };
    drawText(brush, { text: frameOf(node).label, fontSize, color: colors.muted, background: colors.canvas }, name);
  }
}

export const frameView: NodeView = { View: FrameNode, paint, hasEditableText: () => true };
