import { useTranslation } from 'react-i18next';
import { FigureLookFields } from '../../../board/figures/FigureLookFields.tsx';
import { Select } from '../../../ui/index.ts';
import { STAMP_KINDS, type StampKind } from '../objects/reviewMarks.ts';
import type { MarkupStyle } from '../objects/style.ts';
import type { ToolId } from '../tools/toolList.ts';
import { useEditor, useSlides, useWorkspace } from '../workspaceContext.ts';
import { LookFields } from './LookFields.tsx';
import { PageSetupPanel } from './PageSetupPanel.tsx';
import styles from './PropertyPanel.module.css';
import { ReviewList } from './ReviewList.tsx';
import { SelectionPanel } from './SelectionPanel.tsx';

type StylePart = 'color' | 'strokeWidth' | 'opacity' | 'dash' | 'fill' | 'text';

const SHAPE: readonly StylePart[] = ['color', 'strokeWidth', 'opacity', 'fill', 'dash'];
const LINE: readonly StylePart[] = ['color', 'strokeWidth', 'opacity', 'dash'];
const MARK: readonly StylePart[] = ['color'];
/** The properties that can be set for a tool before drawing. */
const TOOL_PARTS: Readonly<Partial<Record<ToolId, readonly StylePart[]>>> = {
  pen: LINE,
  eraser: ['strokeWidth'],
  text: ['color', 'opacity', 'text'],
  rect: SHAPE,
  roundRect: SHAPE,
  ellipse: SHAPE,
  triangle: SHAPE,
  diamond: SHAPE,
  line: LINE,
  arrow: LINE,
  arc: LINE,
  bubble: MARK,
  marqueeRect: MARK,
  marqueeEllipse: MARK,
  polygon: MARK,
  magicWand: MARK,
  length: MARK,
  area: MARK,
  count: MARK,
  pin: MARK,
  callout: MARK,
  cloud: MARK,
};

/** Shows the properties of the selected objects, else of the selected tool, else of the page. */
export function PropertyPanel() {
  const { t } = useTranslation('markup');
  const { tool, selection: selected } = useEditor((state) => state);
  const canEdit = useSlides(({ access }) => access === 'editing');
  // Users who can't edit select objects only to copy them.
  const selection = canEdit ? selected : null;
  const isPage = !selection && tool !== 'stamp' && tool !== 'figure' && !TOOL_PARTS[tool];
  return (
    <aside className={styles.panel} aria-label={t('page.title')}>
      {selection && <SelectionPanel selection={selection} />}
      {!selection && canEdit && <ToolOptions tool={tool} />}
      {isPage && <PageSetupPanel />}
      {isPage && <ReviewList />}
    </aside>
  );
}

function ToolOptions({ tool }: { tool: ToolId }) {
  const { t } = useTranslation('markup');
  const { editor } = useWorkspace();
  const { style, stampKind, figure } = useEditor((state) => state);
  const parts = TOOL_PARTS[tool];
  if (tool === 'stamp') {
    return (
      <section className={styles.section}>
        <h2>{t('tools.stamp')}</h2>
        <Select
          label={t('stamps.kind')}
          data={STAMP_KINDS.map((value) => ({ value, label: t(`stamps.${value}`) }))}
          value={stampKind}
          allowDeselect={false}
          onChange={(kind) => kind && editor.store.setState({ stampKind: kind as StampKind })}
        />
      </section>
    );
  }
  if (tool === 'figure') {
    return (
      <section className={styles.section}>
        <h2>{t('tools.figure')}</h2>
        <FigureLookFields
          look={figure}
          onChange={(changes) => editor.store.setState({ figure: { ...figure, ...changes } })}
        />
      </section>
    );
  }
  if (!parts) return null;
  return (
    <section className={styles.section}>
      <h2>{t(`tools.${tool}`)}</h2>
      <LookFields
        look={lookOf(tool === 'text' ? { ...style, color: style.textColor } : style, parts)}
        onChange={({ filled, text, color, ...change }) =>
          editor.setStyle({
            ...change,
            ...(color && { [tool === 'text' ? 'textColor' : 'color']: color }),
            ...(filled !== undefined && { fill: filled ? 'fill' : 'outline' }),
            ...text,
          })
        }
      />
    </section>
  );
}

function lookOf(style: MarkupStyle, parts: readonly StylePart[]) {
  const { color, strokeWidth, opacity, dash, fill, fontFamily, fontSize, bold, italic, underline, align } = style;
  return {
    ...(parts.includes('color') && { color }),
    ...(parts.includes('strokeWidth') && { strokeWidth }),
    ...(parts.includes('opacity') && { opacity }),
    ...(parts.includes('dash') && { dash }),
    ...(parts.includes('fill') && { filled: fill === 'fill' }),
    ...(parts.includes('text') && { text: { fontFamily, fontSize, bold, italic, underline, align } }),
  };
}
