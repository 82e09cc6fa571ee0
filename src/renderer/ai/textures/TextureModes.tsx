import { useTranslation } from 'react-i18next';
import { SegmentedControl } from '../../ui/index.ts';
import { continueInTool } from '../kit/page/openTool.ts';
import { sourceOfResult, useShownResult } from '../kit/page/shownResult.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import styles from './Textures.module.css';

const MODES = ['texture', 'seamless', 'tiles', 'pbr'] as const;

/** Links to the other texture tools, with the picture that the page shows and the same board. */
export function TextureModes({ session }: { session: ToolSession }) {
  const { t } = useTranslation('tools');
  const { tool, source, boardId } = session;
  const result = useShownResult(session);
  const picture = result ? sourceOfResult(session, result) : source;
  return (
    <SegmentedControl
      aria-label={t('texture.mode')}
      className={styles.modes}
      size="xs"
      data={MODES.map((value) => ({ value, label: t(`texture.toolNames.${value}`) }))}
      value={tool.id}
      onChange={(next) => void continueInTool(next, picture, boardId)}
    />
  );
}
