import { useTranslation } from 'react-i18next';
import { SegmentedControl } from '../../ui/index.ts';
import { openTool, switchTool } from '../kit/page/openTool.ts';
import { sourceOfResult, useShownResult } from '../kit/page/shownResult.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import styles from './Textures.module.css';

const MODES = ['texture', 'seamless', 'tiles', 'pbr'] as const;

/** Links to the other texture tools. A result is carried over. */
export function TextureModes({ session }: { session: ToolSession }) {
  const { t } = useTranslation('tools');
  const { tool, boardId } = session;
  const result = useShownResult(session);
  return (
    <SegmentedControl
      aria-label={t('texture.mode')}
      className={styles.modes}
      size="xs"
      data={MODES.map((value) => ({ value, label: t(`texture.toolNames.${value}`) }))}
      value={tool.id}
      onChange={(next) =>
        result ? openTool(next, { source: sourceOfResult(session, result), boardId }) : switchTool(next, session)
      }
    />
  );
}
