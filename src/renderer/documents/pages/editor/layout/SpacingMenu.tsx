import { useBlockNoteEditor, useEditorState } from '@blocknote/react';
import { UnfoldVertical } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import {
  firstLineKind,
  PAGE_LINE_SPACING_DEFAULT,
  PAGE_LINE_SPACINGS,
  PAGE_PARAGRAPH_GAPS,
  PAGE_SPACING_BLOCK_TYPES,
  PAGE_SPACING_PROP,
  type PageSpacing,
  parsePageSpacing,
  serializePageSpacing,
  withFirstLine,
  withLeftIndent,
} from '../../../../../shared/pages/pageSpacingContract.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { MenuHeading, MenuItem, ToolbarMenu } from './ToolbarMenu.tsx';

/** Line spacing, distances and indents of the selected paragraphs. */
export function SpacingMenu() {
  const { t } = useTranslation('pages');
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const spacedBlocks = () =>
    (editor.getSelection()?.blocks ?? [editor.getTextCursorPosition().block]).filter(({ type }) =>
      PAGE_SPACING_BLOCK_TYPES.includes(type),
    );
  // Select a text, which can be compared quickly after every letter.
  const shown = ({ id, props }: { id: string; props: object }) => `${id} ${recordOf(props)[PAGE_SPACING_PROP]}`;
  useEditorState({ editor, selector: () => spacedBlocks().map(shown).join() });
  if (!editor.isEditable) return null;
  const blocks = spacedBlocks();
  const [first] = blocks;
  if (!first) return null;
  const spacingOf = ({ props }: { props: object }) =>
    parsePageSpacing((props as Record<string, unknown>)[PAGE_SPACING_PROP]);
  const now = spacingOf(first);
  const change = (next: (spacing: PageSpacing) => PageSpacing) => () => {
    editor.transact(() => {
      for (const block of blocks) {
        const props = { [PAGE_SPACING_PROP]: serializePageSpacing(next(spacingOf(block))) };
        editor.updateBlock(block.id, { props } as never);
      }
    });
  };
  const gaps = (side: 'before' | 'after') =>
    PAGE_PARAGRAPH_GAPS.map((gap) => (
      <MenuItem key={gap} checked={now[side] === gap} onPress={change((spacing) => ({ ...spacing, [side]: gap }))}>
        {t('layout.points', { points: gap })}
      </MenuItem>
    ));
  return (
    <ToolbarMenu label={t('layout.spacing')} icon={<UnfoldVertical size={16} strokeWidth={1.6} />}>
      <MenuHeading>{t('layout.lines')}</MenuHeading>
      {PAGE_LINE_SPACINGS.map((line) => (
        <MenuItem
          key={line}
          checked={(now.line ?? PAGE_LINE_SPACING_DEFAULT) === line}
          onPress={change((spacing) => ({ ...spacing, line }))}
        >
          {String(line)}
        </MenuItem>
      ))}
      <MenuHeading>{t('layout.before')}</MenuHeading>
      {gaps('before')}
      <MenuHeading>{t('layout.after')}</MenuHeading>
      {gaps('after')}
      <MenuHeading>{t('layout.indent')}</MenuHeading>
      <MenuItem onPress={change((spacing) => withLeftIndent(spacing, 1))}>{t('layout.indentMore')}</MenuItem>
      <MenuItem onPress={change((spacing) => withLeftIndent(spacing, -1))}>{t('layout.indentLess')}</MenuItem>
      {(['none', 'first', 'hanging'] as const).map((kind) => (
        <MenuItem
          key={kind}
          checked={firstLineKind(now) === kind}
          onPress={change((spacing) => withFirstLine(spacing, kind))}
        >
          {t(`layout.firstLine.${kind}`)}
        </MenuItem>
      ))}
    </ToolbarMenu>
  );
}
