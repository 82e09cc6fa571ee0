/*
 * Renders the toolbar for a mask and handles its shortcuts, without keeping any state of its own.
 * One table describes the tools, and both the buttons and the key handler read it, so a click and
 * a key end in the same setter of the `MaskEdit` that is passed in. Inverting and clearing are
 * drawn as shapes like a stroke is, which is why undo can take them back.
 */
import { Brush, Contrast, Eraser, Magnet, MousePointerClick, PenTool, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { matchesShortcut } from '../../../board/keyboard/shortcuts.ts';
import { IconButton, Slider, UndoButtons } from '../../../ui/index.ts';
import { useUndoKeys } from '../../retouch/useSettingsHistory.ts';
import styles from './Mask.module.css';
import type { MaskTool } from './MaskLayer.tsx';
import type { MaskEdit } from './useMask.ts';
import { useStageKeys } from './useStageKeys.ts';

/**
 * The buttons appear in this order, whatever the order in `tools`. Each `shortcut` is both shown
 * on its button and matched against key presses.
 */
const TOOLS = [
  { tool: 'object', icon: MousePointerClick, text: 'mask.object', shortcut: 'W' },
  { tool: 'brush', icon: Brush, text: 'mask.brush', shortcut: 'B' },
  { tool: 'eraser', icon: Eraser, text: 'mask.eraser', shortcut: 'E' },
  { tool: 'polygon', icon: PenTool, text: 'mask.polygon', shortcut: 'P' },
] as const;

/**
 * The default leaves out 'object', so a caller has to list that tool to offer it.
 */
const BY_HAND: readonly MaskTool[] = ['brush', 'eraser', 'polygon'];

interface MaskToolsProps {
  mask: MaskEdit;
  tools?: readonly MaskTool[] | undefined;
  /** Snaps the selection to the edges in the picture. */
  onSnap?: (() => void) | undefined;
  isSnapping?: boolean | undefined;
}

/** In thousandths of the picture's longer side. */
const BRUSH = { min: 4, max: 200 };

/**
 * The buttons for editing a mask, for `PictureViewer.tools` or a separate toolbar. Their shortcuts work while the
 * buttons are visible.
 */
export function MaskTools({ mask, tools = BY_HAND, onSnap, isSnapping = false }: MaskToolsProps) {
  const { t } = useTranslation('aiTools');
  useMaskKeys(mask, tools);
  // The slider counts in thousandths while `mask.brush` is a share: a brush of 0.048 shows as 48,
  // and choosing 100 sets 0.1.
  return (
    <div className={styles.tools}>
      {TOOLS.filter(({ tool }) => tools.includes(tool)).map(({ tool, icon, text, shortcut }) => (
        <IconButton
          key={tool}
          icon={icon}
          size="sm"
          tipSide="top"
          label={t(text)}
          shortcut={shortcut}
          pressed={mask.tool === tool}
          onClick={() => mask.setTool(tool)}
        />
      ))}
      <Slider
        className={styles.size}
        size="sm"
        {...BRUSH}
        value={mask.brush * 1000}
        disabled={mask.tool === 'polygon' || mask.tool === 'object'}
        label={null}
        thumbLabel={t('mask.brushSize')}
        onChange={(size) => mask.setBrush(size / 1000)}
      />
      {onSnap && (
        <IconButton
          icon={Magnet}
          size="sm"
          tipSide="top"
          label={t('mask.snap')}
          disabled={mask.isEmpty || isSnapping}
          onClick={onSnap}
        />
      )}
      <IconButton
        icon={Contrast}
        size="sm"
        tipSide="top"
        label={t('mask.invert')}
        onClick={() => mask.draw({ kind: 'invert' })}
      />
      <MaskUndo edit={mask} />
      <IconButton
        icon={Trash2}
        size="sm"
        tipSide="top"
        label={t('mask.clear')}
        disabled={mask.isEmpty}
        onClick={() => mask.draw({ kind: 'clear' })}
      />
    </div>
  );
}

/** The buttons and keys for undo and redo. */
export function MaskUndo({ edit }: { edit: Pick<MaskEdit, 'canUndo' | 'canRedo' | 'undo' | 'redo'> }) {
  const { canUndo, canRedo, undo, redo } = edit;
  useUndoKeys(edit);
  return <UndoButtons size="sm" tipSide="top" canUndo={canUndo} canRedo={canRedo} undo={undo} redo={redo} />;
}

/**
 * The bracket keys scale the brush by factors that cancel out: 0.048 shrinks to 0.0384 and grows
 * back to 0.048. `setBrush` limits the result, so at 0.2 a larger brush stays at 0.2.
 */
function useMaskKeys(mask: MaskEdit, tools: readonly MaskTool[]): void {
  useStageKeys((event) => {
    const tool = TOOLS.find(({ shortcut }) => matchesShortcut(event, shortcut))?.tool;
    // The search covers the whole table, so a tool that isn't offered has to be ruled out here.
    // With the default tools, W then falls through to `return false`, and `useStageKeys` lets the
    // event travel on.
    if (tool && tools.includes(tool)) mask.setTool(tool);
    else if (matchesShortcut(event, '[')) mask.setBrush(mask.brush * 0.8);
    else if (matchesShortcut(event, ']')) mask.setBrush(mask.brush * 1.25);
    else return false;
    return true;
  });
}
