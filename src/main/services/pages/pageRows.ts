/** The rows of the server's table of pages, and their conversion for windows. */

import type { PageRecord } from '../../../shared/channels/pages.ts';
import type { PageBlock } from '../../../shared/pages/pageBlocks.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';

export const PAGE_ID = /^page_[A-Za-z0-9-]{8,64}$/;

const LIST_COLUMNS = [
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
];
const RECENT_COLUMNS = ['id', 'board_id', 'title', 'icon', 'created_at', 'updated_at'];

/** Each list has a second version without the icon column for older servers. */
export const PAGE_LIST = columnsOf(LIST_COLUMNS);
export const RECENT_PAGE_LIST = columnsOf(RECENT_COLUMNS);

function columnsOf(columns: readonly string[]) {
  return { columns: columns.join(), withoutIcon: columns.filter((column) => column !== 'icon').join() };
}

export function isMissingIcon(error: { code?: string; message?: string; details?: string; hint?: string }): boolean {
  const words = [error.code, error.message, error.details, error.hint].join(' ').toLowerCase();
  return words.includes('icon') && /42703|pgrst204|schema cache|does not exist|could not find/.test(words);
}

export function pageRecordOf(row: LooseRecord): PageRecord {
  const userId = textOrNull(row.user_id);
  return {
    id: String(row.id),
    userId,
    scopeType: userId === null ? 'team' : 'personal',
    boardId: String(row.board_id),
    title: textOrNull(row.title) ?? UNTITLED,
    icon: pageIcon(row.icon),
    content: Array.isArray(row.content) ? (row.content as PageBlock[]) : [],
    contentLoaded: Object.hasOwn(row, 'content'),
    sortOrder: Number(row.sort_order ?? 0),
    revision: Number(row.revision ?? 0),
    lastMutationId: textOrNull(row.last_mutation_id),
    createdAt: textOrNull(row.created_at),
    updatedAt: textOrNull(row.updated_at),
    deletedAt: textOrNull(row.deleted_at),
  };
}

/** Removes the content, so that a page that was not read completely is never mistaken for an empty one. */
export function pageSummaryOf({ content: _, ...row }: LooseRecord): PageRecord {
  return pageRecordOf(row);
}

const UNTITLED = 'Untitled';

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
