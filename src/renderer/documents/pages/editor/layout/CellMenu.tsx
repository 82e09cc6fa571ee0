import { useBlockNoteEditor, useEditorState } from '@blocknote/react';
import { Grid2x2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { PAGE_CELL_VALIGNS } from '../../../../../shared/pages/pageCellFormats.ts';
import { PAGE_LINE_SPACING_DEFAULT, PAGE_LINE_SPACINGS } from '../../../../../shared/pages/pageSpacingContract.ts';
import { PAGE_TABLE_ZOOMS } from '../../../../../shared/pages/pageTableZoom.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { BorderKindIcon } from './BorderKindIcon.tsx';
import { BORDER_CHOICES } from './cellGrids.ts';
import { MenuHeading, MenuItem, ToolbarMenu } from './ToolbarMenu.tsx';
import { selectedCellFormatting, setCellBorders, setCellFormat, setTableZoom } from './tableCommands.ts';

/** Borders, alignment and line spacing of the selected cells, and the size of their table. */
export function CellMenu() {
  const { t } = useTranslation('pages');
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const now = useEditorState({ editor, selector: () => selectedCellFormatting(editor) });
  if (!now || !editor.isEditable) return null;
  return (
    <ToolbarMenu label={t('layout.cells')} icon={<Grid2x2 size={16} strokeWidth={1.6} />}>
      <MenuHeading>{t('layout.borders.title')}</MenuHeading>
      {BORDER_CHOICES.map((choice) => (
        <MenuItem
          key={choice}
          icon={<BorderKindIcon choice={choice} />}
          onPress={() => void editor.exec(setCellBorders(choice))}
        >
          {t(`layout.borders.${choice}`)}
        </MenuItem>
      ))}
      <MenuHeading>{t('layout.valign.title')}</MenuHeading>
      {PAGE_CELL_VALIGNS.map((valign) => (
        <MenuItem
          key={valign}
          checked={now.valign === valign}
          onPress={() => void editor.exec(setCellFormat({ valign }))}
        >
          {t(`layout.valign.${valign}`)}
        </MenuItem>
      ))}
      <MenuHeading>{t('layout.lines')}</MenuHeading>
      {PAGE_LINE_SPACINGS.map((line) => (
        <MenuItem
          key={line}
          checked={(now.line ?? PAGE_LINE_SPACING_DEFAULT) === line}
          onPress={() => void editor.exec(setCellFormat({ line }))}
        >
          {String(line)}
        </MenuItem>
      ))}
      <MenuHeading>{t('layout.tableSize')}</MenuHeading>
      {PAGE_TABLE_ZOOMS.map((zoom) => (
        <MenuItem key={zoom} checked={now.tableZoom === zoom} onPress={() => void editor.exec(setTableZoom(zoom))}>
          {`${zoom * 100}%`}
        </MenuItem>
      ))}
    </ToolbarMenu>
  );
}
