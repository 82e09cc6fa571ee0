/**
 * Notes in the file library. They are listed by space, can have a category, and may belong to a project that no list
 * shows.
 */
import { z } from 'zod';
import type { LibraryNote } from '../../../src/shared/fileLibrary/libraryFiles.ts';
import { uuid } from '../../../src/shared/records/shapes.ts';
import type { RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { BOARDS_OF_SPACE, PAGE_SIZE, pageOf, requireCategory, requireWritable } from './files.ts';

const INVALID = 'file_library_request_invalid';
const oneSpace = z.strictObject({ space: z.string().min(1).max(200), from: z.int().min(0).optional() });
const movedPage = z.strictObject({ pageId: z.string().min(1).max(200), categoryId: uuid.nullable() });

export const documentRoutes: RouteFamily['routes'] = {
  async 'POST /api/board-file-library/docs'({ user, body }, { database }) {
    const { space, from = 0 } = requireBody(oneSpace, body, INVALID);
    // Asks for 1001 rows, because the extra one tells `pageOf` that another page exists: 1001 rows
    // from 2000 give 1000 items and `next` 3000. The id settles the order of notes with equal
    // times, which could otherwise switch pages. The left join keeps notes without a category.
    const found = await database.sql<LibraryNote>(
      `select p.id, p.board_id as "boardId", p.title, p.icon, c.category_id as "categoryId", p.updated_at as "updatedAt"
       from public.pages p left join api.page_categories c on c.page_id = p.id
       where p.deleted_at is null and p.board_id in (${BOARDS_OF_SPACE})
       order by p.updated_at desc, p.id limit ${PAGE_SIZE + 1} offset $3`,
      [space, user.id, from],
    );
    const [categories] = await database.sql(`select internal.file_categories($1, $2, 'documents') as categories`, [
      space,
      user.id,
    ]);
    // Notes in the shared space are listed but reported as not writable.
    return { body: { ...pageOf(found, from), ...categories, writable: space !== 'shared' } };
  },

  async 'POST /api/board-file-library/page'({ user, body }, { database }) {
    const { pageId, categoryId } = requireBody(movedPage, body, INVALID);
    // The board comes from the stored page and not from the request, so the permission is checked
    // for the project that the note really belongs to.
    const [page] = await database.sql<{ boardId: string }>(
      `select board_id as "boardId" from public.pages where id = $1 and deleted_at is null`,
      [pageId],
    );
    if (!page) throw new Refusal(404, 'file_library_item_not_found');
    await requireWritable(database, user, page.boardId);
    // Returns at once for null, so removing a category needs only the write permission.
    await requireCategory(database, page.boardId, categoryId, 'documents');
    // A note has at most one category, so a new one replaces the old. Without a category there is
    // no row, and deleting one that doesn't exist is no error.
    await (categoryId
      ? database.sql(
          `insert into api.page_categories (page_id, category_id) values ($1, $2)
           on conflict (page_id) do update set category_id = excluded.category_id`,
          [pageId, categoryId],
        )
      : database.sql('delete from api.page_categories where page_id = $1', [pageId]));
    return { body: { pageId, categoryId } };
  },

  async 'POST /api/board-file-library/home'({ user }, { database }) {
    const [home] = await database.transaction(({ sql }) =>
      sql<{ boardId: string }>('select internal.home_project($1) as "boardId"', [user.id]),
    );
    // If no row comes back, the spread adds nothing and the answer has no `boardId`.
    return { body: { status: 'ok', ...home } };
  },
};
