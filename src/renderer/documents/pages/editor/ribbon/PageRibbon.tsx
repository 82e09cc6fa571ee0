import { HistoryExtension } from '@blocknote/core/extensions';
import {
  BasicTextStyleButton,
  ColorStyleButton,
  CreateLinkButton,
  FileCaptionButton,
  FileDeleteButton,
  FormattingToolbar,
  NestBlockButton,
  RenderInPortalElement,
  TableCellMergeButton,
  TextAlignButton,
  UnnestBlockButton,
  useBlockNoteEditor,
  useEditorState,
} from '@blocknote/react';
import { Columns3, Eraser, Redo2, Undo2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { KeptSelection } from '../KeptSelection.tsx';
import { CellMenu } from '../layout/CellMenu.tsx';
import { SpacingMenu } from '../layout/SpacingMenu.tsx';
import { clearTableCells, evenColumnWidths, selectedCellRect } from '../layout/tableCommands.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { InsertMenu } from './InsertMenu.tsx';
import { RibbonButton } from './RibbonButton.tsx';
import { TextTypeSelect } from './TextTypeSelect.tsx';

/** The toolbar of the editor. It is rendered into the bar of the page. */
export function PageRibbon({ place }: { place: HTMLElement }) {
  const { t } = useTranslation(['pages', 'common']);
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const isInTable = useEditorState({ editor, selector: () => selectedCellRect(editor.prosemirrorState) !== null });
  const { undoCommand, redoCommand } = editor.getExtension(HistoryExtension) ?? {};
  const isUndoable = useEditorState({ editor, selector: () => undoCommand && editor.canExec(undoCommand) });
  const isRedoable = useEditorState({ editor, selector: () => redoCommand && editor.canExec(redoCommand) });
  return (
    <RenderInPortalElement target={place}>
      <FormattingToolbar>
        <RibbonButton
          icon={Undo2}
          label={t('common:actions.undo')}
          disabled={!isUndoable}
          onClick={() => editor.undo()}
        />
        <RibbonButton
          icon={Redo2}
          label={t('common:actions.redo')}
          disabled={!isRedoable}
          onClick={() => editor.redo()}
        />
        <TextTypeSelect />
        {(['bold', 'italic', 'underline', 'strike'] as const).map((style) => (
          <BasicTextStyleButton key={style} basicTextStyle={style} />
        ))}
        <ColorStyleButton />
        <KeptSelection>
          {(['left', 'center', 'right'] as const).map((alignment) => (
            <TextAlignButton key={alignment} textAlignment={alignment} />
          ))}
        </KeptSelection>
        {isInTable ? (
          <>
            <CellMenu />
            <TableCellMergeButton />
            <RibbonButton
              icon={Columns3}
              label={t('ribbon.evenColumns')}
              onClick={() => void editor.exec(evenColumnWidths)}
            />
            <RibbonButton icon={Eraser} label={t('ribbon.clearCells')} onClick={() => void clearTableCells(editor)} />
          </>
        ) : (
          <>
            <SpacingMenu />
            <NestBlockButton />
            <UnnestBlockButton />
          </>
        )}
        <CreateLinkButton />
        <FileCaptionButton />
        <FileDeleteButton />
        <InsertMenu />
      </FormattingToolbar>
    </RenderInPortalElement>
  );
}
