import '@blocknote/mantine/blocknoteStyles.css';
import './pageEditor.css';
import { en, ko } from '@blocknote/core/locales';
import { BlockNoteView } from '@blocknote/mantine';
import {
  FormattingToolbar,
  FormattingToolbarController,
  getFormattingToolbarItems,
  SideMenuController,
  SuggestionMenuController,
  useCreateBlockNote,
} from '@blocknote/react';
import { useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { captureAccountScope } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { useBoardTheme } from '../../../ui/appearance.ts';
import { addToast } from '../../../ui/index.ts';
import { LayoutButton } from './layout/LayoutButton.tsx';
import { layoutStylesOf } from './layout/layoutStyles.ts';
import { createCellFollower } from './layout/tableCells.ts';
import { PageSideMenu } from './PageSideMenu.tsx';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from './pageSchema.tsx';
import { savePicture } from './pictures/insertPictures.ts';
import {
  outsideAddress,
  type PasteNotice,
  pasteHtmlWithCopiedImages,
  pasteMarkdownWithCopiedImages,
} from './pictures/outsidePictures.ts';
import { createPagePictures, PagePictures } from './pictures/pagePictures.ts';
import { slashMenuItems } from './slashMenu.tsx';

export interface PageEditorProps {
  blocks: readonly PageBlock[];
  editable: boolean;
  /** Without it, that of the window. */
  theme?: 'light' | 'dark';
  boardId: string;
  onChange: (blocks: readonly PageBlock[]) => void;
  /** It takes the keys. */
  onReady: () => void;
}

/** Of the editor's buttons, those for files elsewhere: a page holds only stored pictures. */
const UNFIT_BUTTONS = ['replaceFileButton', 'fileRenameButton', 'fileDownloadButton', 'filePreviewButton'];

export default function PageEditor({ blocks, editable, theme, boardId, onChange, onReady }: PageEditorProps) {
  const { t } = useTranslation(['pages', 'estimate']);
  const { theme: windowTheme } = useBoardTheme();
  const showPicture = useMemo(() => createPagePictures(boardId), [boardId]);
  const language = i18n.language === 'en' ? 'en' : 'ko';
  const editor = useCreateBlockNote(
    {
      schema: pageSchema,
      ...(blocks.length > 0 && { initialContent: blocks as PagePartialBlock[] }),
      dictionary: dictionaryFor(language, t('editor.placeholder')),
      tables: { splitCells: true, cellBackgroundColor: true, cellTextColor: true, headers: true },
      async uploadFile(file, blockId) {
        const url = await savePicture(file);
        // Nothing would ever come into its place.
        if (!url && blockId) editor.removeBlocks([blockId]);
        return url ?? '';
      },
      resolveFileUrl: showPicture,
      pasteHandler: ({ event, editor: target, defaultPasteHandler }) =>
        pasteOutsidePictures(event, target as unknown as PageEditorCore) || defaultPasteHandler(),
    },
    [language],
  );

  const [layout, setLayout] = useState(() => layoutStylesOf(editor.document as readonly PageBlock[], editable));
  const followCells = useMemo(() => createCellFollower(editor as unknown as PageEditorCore), [editor]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each editor
  useEffect(onReady, []);

  return (
    <PagePictures value={showPicture}>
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
          const written = editor.document as readonly PageBlock[];
          followCells(written);
          setLayout(layoutStylesOf(written, editable));
          onChange(written);
        }}
      >
        <style>{layout}</style>
        <SideMenuController sideMenu={PageSideMenu} />
        <SuggestionMenuController triggerCharacter="/" getItems={(query) => slashMenuItems(editor, query)} />
        <FormattingToolbarController formattingToolbar={PageFormattingToolbar} />
      </BlockNoteView>
    </PagePictures>
  );
}

function PageFormattingToolbar() {
  return (
    <FormattingToolbar>
      <LayoutButton />
      {getFormattingToolbarItems().filter(({ key }) => !UNFIT_BUTTONS.includes(key ?? ''))}
    </FormattingToolbar>
  );
}

function dictionaryFor(language: 'ko' | 'en', words: string) {
  const dictionary = language === 'en' ? en : ko;
  return { ...dictionary, placeholders: { ...dictionary.placeholders, default: words } };
}

/** True when it takes the paste on itself. */
function pasteOutsidePictures({ clipboardData }: ClipboardEvent, editor: PageEditorCore): boolean {
  const html = clipboardData?.getData('text/html') ?? '';
  const words = clipboardData?.getData('text/plain') ?? '';
  const isOwn = clipboardData?.types.includes('blocknote/html');
  const hasPictures = html
    ? /<img\b/i.test(html)
    : /!\[[^\]]*\]\(/.test(words) && outsideAddress(/\((\S+?)\)/.exec(words)?.[1]);
  if (isOwn || !hasPictures) return false;
  const paste = html ? pasteHtmlWithCopiedImages : pasteMarkdownWithCopiedImages;
  void paste(editor, html || words, tellPaste, captureAccountScope()).then(
    (isHandled) => {
      if (!isHandled && html) editor.pasteHTML(html);
      else if (!isHandled) editor.pasteMarkdown(words);
    },
    () => {
      // The account has changed: the words were another one's.
    },
  );
  return true;
}

const tellPaste: PasteNotice = (kind, { failedCount = 0 }) => {
  const words = {
    copying: i18n.t('pages:editor.picturesCopying'),
    copied: i18n.t('pages:editor.picturesCopied'),
    failed: i18n.t('pages:editor.picturesFailed', { count: failedCount }),
  };
  const type = { copying: 'info', copied: 'success', failed: 'warning' } as const;
  addToast({ type: type[kind], message: words[kind], replaceKey: 'page-paste' });
};
