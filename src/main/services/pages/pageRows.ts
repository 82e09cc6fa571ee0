/** The rows of the server's table of pages, and their conversion for windows. */

import type { PageRecord } from '../../../shared/channels/pages.ts';
import type { PageBlock } from '../../../shared/pages/pageBlocks.ts';
import { isRecord, listOf } from '../../../shared/records/looseValues.ts';
import { UNTITLED } from '../../../shared/records/untitled.ts';

export const PAGE_ID = /^page_[A-Za-z0-9-]{8,64}$/;

export const LIST_COLUMNS = [
  'id',
  'user_id',
  'board_id',
  'title',
  'icon',
  'sort_order',
  'revision',
  'last_mutation_id',
  'created_at',
  'updated_at',
  'deleted_at',
] as const;
type Column = (typeof LIST_COLUMNS)[number];
/** A field can only be read from a column that lists request. Otherwise it would be null in every list. */
type PageRow = { readonly [Name in Column | 'content']?: unknown };

export const RECENT_COLUMNS: readonly Column[] = ['id', 'board_id', 'title', 'icon', 'created_at', 'updated_at'];
const COLUMNS_OF_NEWER_SERVERS: readonly Column[] = ['icon'];

/** Removes the column that an older server doesn't have. Returns null if the error has another reason. */
export function withoutMissingColumn(
  columns: readonly Column[],
  { code, message, details, hint }: { code?: string; message?: string; details?: string; hint?: string },
): readonly Column[] | null {
  const words = [code, message, details, hint].join(' ').toLowerCase();
  if (!/42703|pgrst204|schema cache|does not exist|could not find/.test(words)) return null;
  const missing = COLUMNS_OF_NEWER_SERVERS.find((column) => columns.includes(column) && words.includes(column));
  return missing ? columns.filter((column) => column !== missing) : null;
}

export function pageRecordOf(row: PageRow): PageRecord {
  const userId = textOrNull(row.user_id);
  return {
    id: String(row.id),
    userId,
    scopeType: userId === null ? 'team' : 'personal',
    boardId: String(row.board_id),
    title: textOrNull(row.title) ?? UNTITLED,
    icon: pageIcon(row.icon),
    content: blocksOf(row.content),
    contentLoaded: Object.hasOwn(row, 'content'),
    sortOrder: Number(row.sort_order ?? 0),
    revision: Number(row.revision ?? 0),
    lastMutationId: textOrNull(row.last_mutation_id),
    createdAt: textOrNull(row.created_at),
    updatedAt: textOrNull(row.updated_at),
    deletedAt: textOrNull(row.deleted_at),
  };
}

/** Leaves out damaged blocks such as null. A single one would make the whole page fail to open. */
function blocksOf(content: unknown): PageBlock[] {
  const blocks = listOf(content).filter(isRecord) as unknown as PageBlock[];
  return blocks.map((block) =>
    block.children === undefined ? block : { ...block, children: blocksOf(block.children) },
  );
}

/** Removes the content, so that a page that was not read completely is never mistaken for an empty one. */
export function pageSummaryOf({ content: _, ...row }: PageRow): PageRecord {
  return pageRecordOf(row);
}

export function pageTitle(value: unknown): string {
  return storableText(value).trim() || UNTITLED;
}

export function pageIcon(value: unknown): string | null {
  return storableText(value).trim() || null;
}

/** Removes characters that the database refuses, because a single one would make the whole save fail. */
export function storableText(value: unknown): string {
  return typeof value === 'string' ? value.replaceAll('\0', '').toWellFormed() : '';
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}
