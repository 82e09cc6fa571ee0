import type { ProjectId } from '../../../../shared/ids.ts';
import '@blocknote/mantine/blocknoteStyles.css';
import './pageEditor.css';
import { docToBlocks } from '@blocknote/core';
import { en, ko } from '@blocknote/core/locales';
import { BlockNoteView } from '@blocknote/mantine';
import {
  FormattingToolbar,
  FormattingToolbarController,
  getFormattingToolbarItems,
  SuggestionMenuController,
  useBlockNoteEditor,
  useCreateBlockNote,
  useEditorState,
} from '@blocknote/react';
import type { Node } from 'prosemirror-model';
import { Selection } from 'prosemirror-state';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { OFFICE_DESKTOP_FLAG } from '../../../../shared/office/officeDesktopSwitch.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import type { PageOfficeLinkProps } from '../../../../shared/pages/pageOfficeLinkContract.ts';
import { isFlagOn } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { useBoardTheme } from '../../../ui/appearance.ts';
import { followWorkArea } from '../../../ui/workArea.ts';
import { cursorInToggles, selectHiddenLines } from './closedToggles.ts';
import { cursorAt, cursorBetweenBlocks } from './cursorBetweenBlocks.ts';
import { CellMenu } from './layout/CellMenu.tsx';
import { cellLines } from './layout/cellLines.ts';
import { coveredRows } from './layout/coveredRows.ts';
import { followTables } from './layout/followTables.ts';
import { layoutStylesOf } from './layout/layoutStyles.ts';
import { mergedLines } from './layout/mergedLines.ts';
import { rowResizing } from './layout/rowResizing.ts';
import { SpacingMenu } from './layout/SpacingMenu.tsx';
import { selectedCellRect } from './layout/tableCommands.ts';
import { textAcrossCells } from './layout/textAcrossCells.ts';
import { zoomedColumns } from './layout/zoomedColumns.ts';
import { PageBoardId } from './officeLink/OfficeLinkBlock.tsx';
import { collectOfficeLinkCandidates, loadBoardNodesForPage } from './officeLink/officeLinkItems.tsx';
import { PageSideMenuController } from './PageSideMenu.tsx';
import { type PageEditorCore, pageSchema } from './pageSchema.tsx';
import { imagesInCells } from './pictures/contentInCells.ts';
import { copyWithPictures } from './pictures/copyWithPictures.ts';
import { dragImages } from './pictures/dragImages.ts';
import { imagesInRows } from './pictures/imagesInRows.ts';
import { dropWithPictures, pasteWithPictures } from './pictures/incomingContent.ts';
import { savePicture } from './pictures/insertPictures.ts';
import { createPagePictures, isOnTeamPage, PagePictures } from './pictures/pagePictures.ts';
import { reloadImages } from './pictures/reloadImages.ts';
import { selectInlineImages } from './pictures/selectInlineImages.ts';
import { PageRibbon } from './ribbon/PageRibbon.tsx';
import { TextTypeSelect } from './ribbon/TextTypeSelect.tsx';
import { showBlocks } from './showBlocks.ts';
import { isAtWordStart, slashMenuItems } from './slashMenu.tsx';
import { clipboardEvents } from './typing/clipboardEvents.ts';
import { continuedNumbers } from './typing/continuedNumbers.ts';
import { dropBetweenLines } from './typing/dropBetweenLines.ts';
import { emptyLines } from './typing/emptyLines.ts';
import { pasteCorrected } from './typing/foreignClipboard.ts';
import { indentedLines } from './typing/indentedLines.ts';
import { isTextEdit } from './typing/isTextEdit.ts';
import { keepCursor } from './typing/keepCursor.ts';
import { keepFocus } from './typing/keepFocus.ts';
import { linkEnds } from './typing/linkEnds.ts';
import { leavePastedCells, pasteBelowText } from './typing/pastedBlocks.ts';
import { pasteIntoCells, selectTextOfCell } from './typing/pastedCells.ts';
import { endLinksAtLineBreaks } from './typing/pastedLinks.ts';
import { emptyPastedLines, pasteAsWritten } from './typing/pastedText.ts';
import { quickTyping } from './typing/quickTyping.ts';
import { selectAll } from './typing/selectAll.ts';
import { selectSeveralBlocks } from './typing/selectSeveralBlocks.ts';
import { textTypeShortcuts } from './typing/textTypeShortcuts.ts';
import { typedDates } from './typing/typedDates.ts';
import { undoShortcuts } from './typing/undoShortcuts.ts';
import { unwantedMenu } from './typing/unwantedMenu.ts';
import { visibleCursor } from './typing/visibleCursor.ts';
import { beginUndoStep } from './undo.ts';
import { rememberUnknownProps, toEditorBlocks, toStoredBlocks } from './unsupported/unsupportedBlocks.ts';

export interface PageEditorProps {
  /** The initial content. The editor also replaces its content with it when `reloadToken` changes. */
  blocks: readonly PageBlock[];
  reloadToken?: number;
  editable: boolean;
  /** The default is the theme of the window. */
  theme?: 'light' | 'dark';
  boardId: ProjectId;
  /** The element that shows the ribbon. Without it, the tools float above the selected text. */
  ribbon?: HTMLElement | null;
  /** Call `readBlocks` only when the blocks are needed, because reading a large table is slow. */
  onChange: (readBlocks: () => readonly PageBlock[]) => void;
  /** Called when the editor can receive the focus. The function moves the cursor to the start of the text. */
  onReady: (focusStart: () => void) => void;
}

/**
 * These buttons of the editor are for files with external addresses, but pages can only contain stored images. The select
 * is replaced by our own.
 */
const UNFIT_BUTTONS = [
  'replaceFileButton',
  'fileRenameButton',
  'fileDownloadButton',
  'filePreviewButton',
  'blockTypeSelect',
];

export default function PageEditor(props: PageEditorProps) {
  const { blocks, reloadToken, editable, theme, boardId, ribbon, onChange, onReady } = props;
  const { t } = useTranslation(['pages', 'estimate']);
  const { theme: windowTheme } = useBoardTheme();
  const showPicture = useMemo(() => createPagePictures(boardId), [boardId]);
  const language = i18n.language === 'en' ? 'en' : 'ko';
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new editor reads it, and converting it is slow
  const initialContent = useMemo(() => toEditorBlocks(blocks), [language]);
  const [unknownProps] = useState(() => rememberUnknownProps(blocks));
  const editor = useCreateBlockNote(
    {
      schema: pageSchema,
      ...(initialContent.length > 0 && { initialContent }),
      dictionary: dictionaryFor(language, t('editor.placeholder')),
      domAttributes: { editor: { 'aria-label': t('editor.text') } },
      // In pasted text, the stars of "600 * 1200 * 18T" would be removed as marks for italic words.
      _tiptapOptions: { enablePasteRules: ['link'] },
      tables: { splitCells: true, cellBackgroundColor: true, cellTextColor: true, headers: true },
      async uploadFile(file, blockId) {
        const url = await savePicture(editor as unknown as PageEditorCore, file);
        // The upload failed, so remove the block that was waiting for the image.
        if (!url && blockId) editor.removeBlocks([blockId]);
        return url ?? '';
      },
      resolveFileUrl: showPicture,
      pasteHandler({ event, editor: anyTarget, defaultPasteHandler }) {
        const target = anyTarget as unknown as PageEditorCore;
        beginUndoStep(target);
        selectTextOfCell(target);
        selectHiddenLines(target);
        return leavePastedCells(
          target,
          () =>
            pasteCorrected(event, target) ||
            pasteWithPictures(event, target) ||
            pasteAsWritten(event, target, defaultPasteHandler),
        );
      },
      // `openClickedExternalLinks` opens the links. Without this, the editor would open them a second time.
      links: { onClick: () => true },
      // Otherwise, Tab would move the focus to the toolbar while text is selected.
      tabBehavior: 'prefer-indent',
      extensions: [
        coveredRows(),
        cellLines(),
        followTables(),
        mergedLines(),
        rowResizing(),
        zoomedColumns(),
        textAcrossCells(),
        dropWithPictures(),
        dragImages(),
        dropBetweenLines(),
        copyWithPictures(),
        clipboardEvents(),
        imagesInCells(),
        imagesInRows(),
        reloadImages(),
        selectInlineImages(),
        quickTyping(),
        undoShortcuts(),
        typedDates(),
        textTypeShortcuts(),
        emptyPastedLines(),
        endLinksAtLineBreaks(),
        linkEnds(),
        pasteBelowText(),
        pasteIntoCells(),
        unwantedMenu(),
        keepCursor(),
        cursorInToggles(),
        visibleCursor(),
        keepFocus(),
        emptyLines(),
        cursorBetweenBlocks(),
        indentedLines(),
        continuedNumbers(),
        selectAll(),
        selectSeveralBlocks(),
      ],
      // Pages have no blocks of this kind, but the extension would read the whole table on every key press.
      disableExtensions: ['sourceBlockWithPreview'],
    },
    [language],
  );

  const [layout, setLayout] = useState(() => layoutStylesOf(editor.document as readonly PageBlock[], editable));
  const laidOut = useRef(editor.prosemirrorState.doc);
  const readOfficeLinks = useMemo(() => officeLinksOf(boardId), [boardId]);
  const isReloading = useRef(false);
  const shownToken = useRef(reloadToken);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the user's own edits come back in `blocks`, too
  useEffect(() => {
    if (shownToken.current === reloadToken) return;
    shownToken.current = reloadToken;
    isReloading.current = true;
    rememberUnknownProps(blocks, unknownProps);
    showBlocks(editor as unknown as PageEditorCore, blocks);
    isReloading.current = false;
  }, [reloadToken]);
  // Hidden borders are only shown while the page can be edited.
  useEffect(() => setLayout(layoutStylesOf(editor.document as readonly PageBlock[], editable)), [editor, editable]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for each editor
  useEffect(() => {
    onReady(() => {
      // A photo or an estimate at the start would be selected as a whole, and the next paste would replace it.
      const startOf = (doc: Node) => Selection.findFrom(doc.resolve(0), 1, true) ?? cursorAt(doc.resolve(1));
      editor.transact((change) => change.setSelection(startOf(change.doc)));
      editor.focus();
    });
  }, [editor]);
  useEffect(() => {
    const { domElement } = editor;
    return editable && domElement ? followWorkArea(domElement) : undefined;
  }, [editor, editable]);

  useEffect(() => {
    // A click into a read-only page sets the caret, but not the focus. When a colleague finishes right afterwards, the
    // letters that the user types would be lost.
    const hasCaret = editor.domElement?.contains(getSelection()?.anchorNode ?? null);
    if (editable && hasCaret && document.activeElement === document.body) editor.focus();
  }, [editor, editable]);

  return (
    <PagePictures value={showPicture}>
      <PageBoardId value={boardId}>
        <BlockNoteView
          editor={editor}
          editable={editable}
          theme={theme ?? windowTheme}
          slashMenu={false}
          sideMenu={false}
          filePanel={false}
          formattingToolbar={false}
          emojiPicker={false}
          onChange={() => {
            const { doc } = editor.prosemirrorState;
            if (!isTextEdit(laidOut.current, doc))
              setLayout(layoutStylesOf(editor.document as readonly PageBlock[], editable));
            laidOut.current = doc;
            if (!isReloading.current) {
              onChange(() => toStoredBlocks(docToBlocks(doc) as readonly PageBlock[], unknownProps));
            }
          }}
        >
          <style>{layout}</style>
          <PageSideMenuController />
          <SuggestionMenuController
            triggerCharacter="/"
            shouldOpen={isAtWordStart}
            getItems={(query) => slashMenuItems(editor as unknown as PageEditorCore, query, readOfficeLinks())}
          />
          {ribbon && editable ? <PageRibbon place={ribbon} /> : <FloatingTools />}
        </BlockNoteView>
      </PageBoardId>
    </PagePictures>
  );
}

/** Reads the board when "/" is first pressed. The menu does not wait for it; the links appear with the next letter. */
function officeLinksOf(boardId: ProjectId): () => readonly PageOfficeLinkProps[] {
  let links: readonly PageOfficeLinkProps[] | null = isFlagOn(OFFICE_DESKTOP_FLAG) ? null : [];
  return () => {
    if (links === null) {
      links = [];
      void loadBoardNodesForPage(boardId, { team: isOnTeamPage() }).then((nodes) => {
        links = nodes && collectOfficeLinkCandidates(nodes);
      });
    }
    return links;
  };
}

/** Renders the toolbar only for selected text. It would otherwise read the block after every letter. */
function FloatingTools() {
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const isNeeded = useEditorState({ editor, selector: () => !editor.prosemirrorState.selection.empty });
  return isNeeded && <FormattingToolbarController formattingToolbar={PageFormattingToolbar} />;
}

function PageFormattingToolbar() {
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const isInTable = useEditorState({ editor, selector: () => selectedCellRect(editor.prosemirrorState) !== null });
  return (
    <FormattingToolbar>
      {isInTable ? <CellMenu /> : <SpacingMenu />}
      <TextTypeSelect />
      {getFormattingToolbarItems().filter(({ key }) => !UNFIT_BUTTONS.includes(key ?? ''))}
    </FormattingToolbar>
  );
}

/** Uses the same names as the tools on boards and in slides. */
const KOREAN: typeof ko = {
  ...ko,
  formatting_toolbar: {
    ...ko.formatting_toolbar,
    bold: { ...ko.formatting_toolbar.bold, tooltip: '굵게' },
    colors: { tooltip: '색' },
    nest: { ...ko.formatting_toolbar.nest, tooltip: '들여쓰기' },
    unnest: { ...ko.formatting_toolbar.unnest, tooltip: '내어쓰기' },
  },
};

function dictionaryFor(language: 'ko' | 'en', words: string) {
  const dictionary = language === 'en' ? en : KOREAN;
  return { ...dictionary, placeholders: { ...dictionary.placeholders, default: words } };
}
