import { Eraser, MoveUpRight, Pencil, Trash2, Type } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { matchesShortcut } from '../../../board/keyboard/shortcuts.ts';
import { ColorSwatch, IconButton } from '../../../ui/index.ts';
import { useStageKeys } from '../../kit/mask/useStageKeys.ts';
import styles from './Sketch.module.css';
import type { SketchTool } from './SketchLayer.tsx';
import { SKETCH_COLORS } from './sketchMarks.ts';

const TOOLS = [
  { tool: 'line', icon: Pencil, shortcut: 'B' },
  { tool: 'arrow', icon: MoveUpRight, shortcut: 'A' },
  { tool: 'text', icon: Type, shortcut: 'T' },
  { tool: 'eraser', icon: Eraser, shortcut: 'E' },
] as const;

const COLOR_NAMES = ['red', 'yellow', 'blue', 'white'] as const;

interface SketchToolsProps {
  tool: SketchTool;
  color: string;
  isEmpty: boolean;
  onTool: (tool: SketchTool) => void;
  onColor: (color: string) => void;
  onClear: () => void;
}

export function SketchTools({ tool, color, isEmpty, onTool, onColor, onClear }: SketchToolsProps) {
  const { t } = useTranslation('regions');
  useStageKeys((event) => {
    const wanted = TOOLS.find(({ shortcut }) => matchesShortcut(event, shortcut));
    if (wanted) onTool(wanted.tool);
    return wanted !== undefined;
  });
  return (
    <>
      {TOOLS.map(({ tool: each, icon, shortcut }) => (
        <IconButton
          key={each}
          icon={icon}
          size="sm"
          tipSide="top"
          label={t(`sketchTools.${each}`)}
          shortcut={shortcut}
          pressed={each === tool}
          onClick={() => onTool(each)}
        />
      ))}
      <span className={styles.colors}>
        {SKETCH_COLORS.map((each, index) => (
          <ColorSwatch
            key={each}
            color={each}
            label={t(`sketchColors.${COLOR_NAMES[index] ?? 'red'}`)}
            selected={each === color}
            onClick={() => onColor(each)}
          />
        ))}
      </span>
      <IconButton icon={Trash2} size="sm" tipSide="top" label={t('clearSketch')} disabled={isEmpty} onClick={onClear} />
    </>
  );
}
