import type { OnlineLibraryListItem } from './onlineRecords.ts';

/**
 * Items have one name. If the catalog has it in other languages too, they are among the tags, for example
 * "en:Walnut herringbone".
 */
export function onlineItemName({ name, tags }: Pick<OnlineLibraryListItem, 'name' | 'tags'>, language: string): string {
  const prefix = `${language}:`;
  return tags.find((tag) => tag.startsWith(prefix))?.slice(prefix.length) || name;
}
