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
  UnnestBlockButton,
  useBlockNoteEditor,
  useEditorState,
} from '@blocknote/react';
import { Columns3, Eraser, Redo2, Undo2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { placeBetweenBlocks } from '../cursorBetweenBlocks.ts';
import { CellMenu } from '../layout/CellMenu.tsx';
import { SpacingMenu } from '../layout/SpacingMenu.tsx';
import { clearTableCells, evenColumnWidths, selectedCellRect } from '../layout/tableCommands.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { canRedo, canUndo, undo } from '../undo.ts';
import { AlignButtons } from './AlignButtons.tsx';
import { InsertMenu } from './InsertMenu.tsx';
import { RibbonButton } from './RibbonButton.tsx';
import { TextTypeSelect } from './TextTypeSelect.tsx';
import { useReturnToText } from './useReturnToText.ts';

/** The toolbar of the editor. It is rendered into the bar of the page. */
export function PageRibbon({ place }: { place: HTMLElement }) {
  const { t } = useTranslation(['pages', 'common']);
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const isInTable = useEditorState({ editor, selector: () => selectedCellRect(editor.prosemirrorState) !== null });
  // Otherwise, the buttons for images would apply to the one below the cursor, which is not selected.
  const isBetweenBlocks = useEditorState({
    editor,
    selector: () => placeBetweenBlocks(editor.prosemirrorState.selection) !== null,
  });
  const isUndoable = useEditorState({ editor, selector: () => canUndo(editor) });
  const isRedoable = useEditorState({ editor, selector: () => canRedo(editor) });
  return (
    <RenderInPortalElement target={place}>
      <div role="presentation" {...useReturnToText(editor)}>
        <FormattingToolbar>
          <RibbonButton
            icon={Undo2}
            label={t('common:actions.undo')}
            disabled={!isUndoable}
            onClick={() => undo(editor)}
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
          <AlignButtons />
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
          {!isBetweenBlocks && (
            <>
              <FileCaptionButton />
              <FileDeleteButton />
            </>
          )}
          <InsertMenu />
        </FormattingToolbar>
      </div>
    </RenderInPortalElement>
  );
}
