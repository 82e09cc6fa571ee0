/** What "/" and the insert menu offer: blocks of the editor that pages can hold, images of this computer, and our own. */
import { filterSuggestionItems, insertOrUpdateBlockForSlashMenu } from '@blocknote/core';
import { type DefaultReactSuggestionItem, getDefaultReactSlashMenuItems } from '@blocknote/react';
import { ImagePlus, type LucideIcon, MessageSquareText, ReceiptText, SeparatorHorizontal } from 'lucide-react';
import type { PageOfficeLinkProps } from '../../../../shared/pages/pageOfficeLinkContract.ts';
import { i18n } from '../../../locales/index.ts';
import { buildOfficeLinkSlashItems } from './officeLink/officeLinkItems.tsx';
import type { PageEditorCore, PagePartialBlock } from './pageSchema.tsx';
import { chooseInlinePicture, choosePictureFor } from './pictures/insertPictures.ts';

type Item = DefaultReactSuggestionItem & { key?: string };

/** `officeLinks` are the Hangul documents of the board. */
export async function slashMenuItems(
  editor: PageEditorCore,
  query: string,
  officeLinks: readonly PageOfficeLinkProps[],
): Promise<DefaultReactSuggestionItem[]> {
  const links = buildOfficeLinkSlashItems(editor, officeLinks);
  return filterSuggestionItems([...ownItems(editor), ...editorItems(editor), ...links], query);
}

/** Everything but the kinds of text, which have a menu of their own. */
export function insertItems(editor: PageEditorCore): Item[] {
  const { image, table, divider } = editor.dictionary.slash_menu;
  const items = editorItems(editor);
  const titles = [image.title, i18n.t('pages:inlineImage.title'), table.title, divider.title];
  return [...titles.flatMap((title) => items.find((item) => item.title === title) ?? []), ...ownItems(editor)];
}

function editorItems(editor: PageEditorCore): Item[] {
  const { image } = editor.dictionary.slash_menu;
  return getDefaultReactSlashMenuItems(editor)
    .map(withUsualShortcut)
    .flatMap((item) =>
      // Opens the choice of a file at once: a page cannot show images from other addresses.
      item.title === image.title
        ? [{ ...item, onItemClick: () => choosePictureFor(editor) }, inlineImageItem(editor, image.group)]
        : item,
    );
}

/** The editor writes "Ctrl-Alt-1" where the other menus of the program write "Ctrl+Alt+1". */
function withUsualShortcut<SomeItem extends Item>(item: SomeItem): SomeItem {
  return item.badge ? { ...item, badge: item.badge.replaceAll('-', '+') } : item;
}

function inlineImageItem(editor: PageEditorCore, group: string): Item {
  return {
    title: i18n.t('pages:inlineImage.title'),
    subtext: i18n.t('pages:inlineImage.subtext'),
    aliases: ['inline image', 'icon', '줄 안 이미지', '글자처럼'],
    group,
    icon: iconOf(ImagePlus),
    onItemClick: () => void chooseInlinePicture(editor),
  };
}

const iconOf = (Icon: LucideIcon) => <Icon size={18} strokeWidth={1.6} />;

function ownItems(editor: PageEditorCore): Item[] {
  const group = i18n.t('pages:editor.ownBlocks');
  const insert = (block: PagePartialBlock) => () => {
    insertOrUpdateBlockForSlashMenu(editor, block);
  };
  const { page_break: pageBreak } = editor.dictionary.slash_menu;
  return [
    {
      title: i18n.t('estimate:block'),
      subtext: i18n.t('estimate:blockSubtext'),
      aliases: ['estimate', 'quotation', '견적', '견적서'],
      group,
      icon: iconOf(ReceiptText),
      onItemClick: insert({ type: 'estimate' }),
    },
    {
      title: i18n.t('pages:callout.title'),
      subtext: i18n.t('pages:callout.subtext'),
      aliases: ['callout', 'note', '콜아웃', '안내', '주의'],
      group,
      icon: iconOf(MessageSquareText),
      onItemClick: insert({ type: 'callout' }),
    },
    {
      title: pageBreak.title,
      subtext: pageBreak.subtext,
      aliases: pageBreak.aliases,
      group,
      icon: iconOf(SeparatorHorizontal),
      onItemClick: insert({ type: 'pageBreak' }),
    },
  ];
}
