import { useBlockNoteEditor, useComponentsContext, useEditorState, usePortalElement } from '@blocknote/react';
import { Grid2x2, UnfoldVertical } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import {
  cellFormatCode,
  cellFormatOf,
  PAGE_CELL_FORMAT_PROP,
  PAGE_CELL_VALIGNS,
  type PageCellFormat,
  parseCellFormats,
  serializeCellFormats,
} from '../../../../../shared/pages/pageCellFormats.ts';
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
import type { PageEditorCore } from '../pageSchema.tsx';
import {
  BORDER_CHOICES,
  CELL_BORDERS_PROP,
  parseBorderGrid,
  serializeBorderGrid,
  withBorders,
  withEntries,
} from './cellGrids.ts';
import { selectedCellsOf } from './tableCells.ts';

/** The room between and around lines, or in a table the place of words in a cell and its lines. */
export function LayoutButton() {
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const isInTable = useEditorState({ editor, selector: () => selectedCellsOf(editor) !== null });
  if (!editor.isEditable) return null;
  return isInTable ? <CellMenu editor={editor} /> : <SpacingMenu editor={editor} />;
}

function SpacingMenu({ editor }: { editor: PageEditorCore }) {
  const { t } = useTranslation('pages');
  const blocks = (editor.getSelection()?.blocks ?? [editor.getTextCursorPosition().block]).filter(({ type }) =>
    PAGE_SPACING_BLOCK_TYPES.includes(type),
  );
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
      <Item key={gap} checked={now[side] === gap} onPress={change((spacing) => ({ ...spacing, [side]: gap }))}>
        {t('layout.points', { points: gap })}
      </Item>
    ));
  return (
    <Menu label={t('layout.spacing')} icon={<UnfoldVertical size={16} strokeWidth={1.6} />}>
      <Heading>{t('layout.lines')}</Heading>
      {PAGE_LINE_SPACINGS.map((line) => (
        <Item
          key={line}
          checked={(now.line ?? PAGE_LINE_SPACING_DEFAULT) === line}
          onPress={change((spacing) => ({ ...spacing, line }))}
        >
          {String(line)}
        </Item>
      ))}
      <Heading>{t('layout.before')}</Heading>
      {gaps('before')}
      <Heading>{t('layout.after')}</Heading>
      {gaps('after')}
      <Heading>{t('layout.indent')}</Heading>
      <Item onPress={change((spacing) => withLeftIndent(spacing, 1))}>{t('layout.indentMore')}</Item>
      <Item onPress={change((spacing) => withLeftIndent(spacing, -1))}>{t('layout.indentLess')}</Item>
      {(['none', 'first', 'hanging'] as const).map((kind) => (
        <Item
          key={kind}
          checked={firstLineKind(now) === kind}
          onPress={change((spacing) => withFirstLine(spacing, kind))}
        >
          {t(`layout.firstLine.${kind}`)}
        </Item>
      ))}
    </Menu>
  );
}

function CellMenu({ editor }: { editor: PageEditorCore }) {
  const { t } = useTranslation('pages');
  const selected = selectedCellsOf(editor);
  const table = selected && editor.getBlock(selected.tableId);
  const [place] = selected?.places ?? [];
  if (!selected || !table || !place) return null;
  const props = table.props as Record<string, unknown>;
  const formats = parseCellFormats(props[PAGE_CELL_FORMAT_PROP]);
  const now = cellFormatOf(formats[place[0]]?.[place[1]]);
  const write = (prop: string, text: string) => editor.updateBlock(table.id, { props: { [prop]: text } } as never);
  const format = (patch: Partial<PageCellFormat>) => () => {
    const next = withEntries(formats, selected.places, (code) => cellFormatCode({ ...cellFormatOf(code), ...patch }));
    write(PAGE_CELL_FORMAT_PROP, serializeCellFormats(next));
  };
  return (
    <Menu label={t('layout.cells')} icon={<Grid2x2 size={16} strokeWidth={1.6} />}>
      <Heading>{t('layout.borders.title')}</Heading>
      {BORDER_CHOICES.map((choice) => (
        <Item
          key={choice}
          onPress={() => {
            const grid = parseBorderGrid(props[CELL_BORDERS_PROP]);
            write(CELL_BORDERS_PROP, serializeBorderGrid(withBorders(grid, selected.places, choice)));
          }}
        >
          {t(`layout.borders.${choice}`)}
        </Item>
      ))}
      <Heading>{t('layout.valign.title')}</Heading>
      {PAGE_CELL_VALIGNS.map((valign) => (
        <Item key={valign} checked={now.valign === valign} onPress={format({ valign })}>
          {t(`layout.valign.${valign}`)}
        </Item>
      ))}
      <Heading>{t('layout.lines')}</Heading>
      {PAGE_LINE_SPACINGS.map((line) => (
        <Item key={line} checked={(now.line ?? PAGE_LINE_SPACING_DEFAULT) === line} onPress={format({ line })}>
          {String(line)}
        </Item>
      ))}
    </Menu>
  );
}

function Menu({ label, icon, children }: { label: string; icon: ReactNode; children: ReactNode }) {
  const { Generic, FormattingToolbar } = useComponentsContext() ?? {};
  const portalElement = usePortalElement();
  if (!Generic || !FormattingToolbar) return null;
  return (
    <Generic.Menu.Root portalElement={portalElement}>
      <Generic.Menu.Trigger>
        <FormattingToolbar.Button className="bn-button" label={label} mainTooltip={label} icon={icon} />
      </Generic.Menu.Trigger>
      <Generic.Menu.Dropdown className="bn-menu-dropdown">
        <div className="sorn-layout-menu">{children}</div>
      </Generic.Menu.Dropdown>
    </Generic.Menu.Root>
  );
}

function Heading({ children }: { children: string }) {
  const { Generic } = useComponentsContext() ?? {};
  return Generic ? <Generic.Menu.Label>{children}</Generic.Menu.Label> : null;
}

function Item({ checked, onPress, children }: { checked?: boolean; onPress: () => void; children: string }) {
  const { Generic } = useComponentsContext() ?? {};
  if (!Generic) return null;
  return (
    <Generic.Menu.Item className="bn-menu-item" {...(checked !== undefined && { checked })} onClick={onPress}>
      {children}
    </Generic.Menu.Item>
  );
}
