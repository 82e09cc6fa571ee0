import { useTranslation } from 'react-i18next';
import { SegmentedControl } from '../../ui/index.ts';
import { openTool } from '../kit/page/openTool.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import styles from './Textures.module.css';

const MODES = ['texture', 'seamless', 'tiles', 'pbr'] as const;

/** Links to the other texture tools, with the same picture and board. */
export function TextureModes({ session: { tool, source, boardId } }: { session: ToolSession }) {
  const { t } = useTranslation('tools');
  return (
    <SegmentedControl
      aria-label={t('texture.mode')}
      className={styles.modes}
      size="xs"
      data={MODES.map((value) => ({ value, label: t(`texture.toolNames.${value}`) }))}
      value={tool.id}
      onChange={(next) => openTool(next, { source, boardId })}
    />
  );
}
