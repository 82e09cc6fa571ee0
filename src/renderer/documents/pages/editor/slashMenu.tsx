/** What "/" offers: the editor's own blocks as far as pages hold them, pictures from the computer, and our blocks. */
import { filterSuggestionItems, insertOrUpdateBlockForSlashMenu } from '@blocknote/core';
import { type DefaultReactSuggestionItem, getDefaultReactSlashMenuItems } from '@blocknote/react';
import { MessageSquareText, ReceiptText, SeparatorHorizontal } from 'lucide-react';
import { i18n } from '../../../locales/index.ts';
import type { PageEditorCore, PagePartialBlock } from './pageSchema.tsx';
import { choosePictureFor } from './pictures/insertPictures.ts';

type Item = DefaultReactSuggestionItem & { key?: string };

export async function slashMenuItems(editor: PageEditorCore, query: string): Promise<DefaultReactSuggestionItem[]> {
  const insert = (block: PagePartialBlock) => () => {
    insertOrUpdateBlockForSlashMenu(editor, block);
  };
  const group = i18n.t('pages:editor.ownBlocks');
  const own: Item[] = [
    {
      title: i18n.t('estimate:block'),
      subtext: i18n.t('estimate:blockSubtext'),
      aliases: ['estimate', 'quotation', '견적', '견적서'],
      group,
      icon: <ReceiptText size={18} strokeWidth={1.6} />,
      onItemClick: insert({ type: 'estimate' }),
    },
    {
      title: i18n.t('pages:callout.title'),
      subtext: i18n.t('pages:callout.subtext'),
      aliases: ['callout', 'note', '콜아웃', '안내', '주의'],
      group,
      icon: <MessageSquareText size={18} strokeWidth={1.6} />,
      onItemClick: insert({ type: 'callout' }),
    },
    {
      title: editor.dictionary.slash_menu.page_break.title,
      subtext: editor.dictionary.slash_menu.page_break.subtext,
      aliases: editor.dictionary.slash_menu.page_break.aliases,
      group,
      icon: <SeparatorHorizontal size={18} strokeWidth={1.6} />,
      onItemClick: insert({ type: 'pageBreak' }),
    },
  ];
  const pictureTitle = editor.dictionary.slash_menu.image.title;
  const defaults = getDefaultReactSlashMenuItems(editor).map((item) =>
    // Straight to the choice of a file: addresses of elsewhere have no place in a page.
    item.title === pictureTitle ? { ...item, onItemClick: () => choosePictureFor(editor) } : item,
  );
  return filterSuggestionItems([...own, ...defaults], query);
}
