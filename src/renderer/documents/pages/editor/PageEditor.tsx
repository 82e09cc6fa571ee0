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
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { OFFICE_DESKTOP_FLAG } from '../../../../shared/office/officeDesktopSwitch.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import type { PageOfficeLinkProps } from '../../../../shared/pages/pageOfficeLinkContract.ts';
import { isFlagOn } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { useBoardTheme } from '../../../ui/appearance.ts';
import { followWorkArea } from '../../../ui/workArea.ts';
import { KeptSelection } from './KeptSelection.tsx';
import { CellMenu } from './layout/CellMenu.tsx';
import { cellLines } from './layout/cellLines.ts';
import { followTables } from './layout/followTables.ts';
import { layoutStylesOf } from './layout/layoutStyles.ts';
import { mergedLines } from './layout/mergedLines.ts';
import { rowResizing } from './layout/rowResizing.ts';
import { SpacingMenu } from './layout/SpacingMenu.tsx';
import { selectedCellRect } from './layout/tableCommands.ts';
import { PageBoardId } from './officeLink/OfficeLinkBlock.tsx';
import { collectOfficeLinkCandidates, loadBoardNodesForPage } from './officeLink/officeLinkItems.tsx';
import { PageSideMenuController } from './PageSideMenu.tsx';
import { type PageEditorCore, pageSchema } from './pageSchema.tsx';
import { copyForOthers } from './paste/copyForOthers.ts';
import { dropOutsideContent, takeOutsideContent } from './paste/outsideContent.ts';
import { pasteCorrected } from './paste/pastedTables.ts';
import { createPagePictures, isOnTeamPage, PagePictures } from './pictures/pagePictures.ts';
import { PageRibbon } from './ribbon/PageRibbon.tsx';
import { TextTypeSelect } from './ribbon/TextTypeSelect.tsx';
import { showBlocks } from './showBlocks.ts';
import { isInEmptyLine, slashMenuItems } from './slashMenu.tsx';
import { continuedNumbers } from './typing/continuedNumbers.ts';
import { isTextEdit } from './typing/isTextEdit.ts';
import { quickTyping } from './typing/quickTyping.ts';
import { leaveSelectedBlock, safeTyping } from './typing/safeTyping.ts';
import { toEditorBlocks, toStoredBlocks } from './unsupported/unsupportedBlocks.ts';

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
  const editor = useCreateBlockNote(
    {
      schema: pageSchema,
      ...(initialContent.length > 0 && { initialContent }),
      dictionary: dictionaryFor(language, t('editor.placeholder')),
      domAttributes: { editor: { 'aria-label': t('editor.text') } },
      // In typed and pasted text, the stars of "600 * 1200 * 18T" would be removed as marks for italic words.
      _tiptapOptions: { enableInputRules: false, enablePasteRules: ['link'] },
      tables: { splitCells: true, cellBackgroundColor: true, cellTextColor: true, headers: true },
      resolveFileUrl: showPicture,
      pasteHandler({ event, defaultPasteHandler }) {
        const core = editor as unknown as PageEditorCore;
        leaveSelectedBlock(core);
        if (pasteCorrected(event) || (event.clipboardData && takeOutsideContent(core, event.clipboardData)))
          return true;
        // Read as Markdown, "- 500,000" would lose its minus.
        return defaultPasteHandler({ prioritizeMarkdownOverHTML: false, plainTextAsMarkdown: false });
      },
      // `openClickedExternalLinks` opens the links. Without this, the editor would open them a second time.
      links: { onClick: () => true },
      // Otherwise, Tab would move the focus to the toolbar while text is selected.
      tabBehavior: 'prefer-indent',
      extensions: [
        safeTyping(),
        continuedNumbers(),
        quickTyping(),
        copyForOthers(),
        dropOutsideContent(),
        followTables(),
        rowResizing(),
        cellLines(),
        mergedLines(),
      ],
      // The first one would read the whole table on every key press, and the other one gives up the focus.
      disableExtensions: ['sourceBlockWithPreview', 'OverrideEscape'],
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
    showBlocks(editor as unknown as PageEditorCore, blocks);
    isReloading.current = false;
  }, [reloadToken]);
  // Hidden borders are only shown while the page can be edited.
  useEffect(() => setLayout(layoutStylesOf(editor.document as readonly PageBlock[], editable)), [editor, editable]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for each editor
  useEffect(() => {
    onReady(() => {
      const [first] = editor.document;
      if (first) editor.setTextCursorPosition(first);
      editor.focus();
    });
  }, [editor]);
  useEffect(() => {
    const { domElement } = editor;
    return editable && domElement ? followWorkArea(domElement, () => editor.focus()) : undefined;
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
              onChange(() => toStoredBlocks(docToBlocks(doc) as readonly PageBlock[]));
            }
          }}
        >
          <style>{layout}</style>
          <PageSideMenuController />
          <SuggestionMenuController
            triggerCharacter="/"
            shouldOpen={isInEmptyLine}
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
    <KeptSelection>
      <FormattingToolbar>
        {isInTable ? <CellMenu /> : <SpacingMenu />}
        <TextTypeSelect />
        {getFormattingToolbarItems().filter(({ key }) => !UNFIT_BUTTONS.includes(key ?? ''))}
      </FormattingToolbar>
    </KeptSelection>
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
