/** Routes for the lists of the file library, and for the changes that users make there. */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { libraryFileFormat } from '../../../src/shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import type { LibraryFile, LibraryList, LibrarySpace } from '../../../src/shared/fileLibrary/libraryFiles.ts';
import { uuid } from '../../../src/shared/records/shapes.ts';
import type { Cloud, CloudUser, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import {
  BOARDS_OF_SPACE,
  mayWrite,
  PAGE_SIZE,
  pageOf,
  requireCategory,
  requireFile,
  requireReadable,
  requireWritable,
  type Sql,
} from './files.ts';

const INVALID = 'file_library_request_invalid';
const RECENT = 50;

const boardId = z.string().min(1).max(200);
const from = z.int().min(0).optional();
/**
 * The revision is the one the client last saw. changeFiles refuses the change if the file has
 * moved on since.
 */
const seen = z.strictObject({ id: uuid, expectedRevision: z.int() });
const oneBoard = z.strictObject({ boardId, from });
const oneSpace = z.strictObject({ space: z.string().min(1).max(200), from });
/**
 * Both objects are strict, so a body with boardId and space matches neither. That lets the route
 * tell them apart by looking for `space` alone.
 */
const boardOrSpace = z.union([oneBoard, oneSpace]);
const item = z.discriminatedUnion('action', [
  z.strictObject({ boardId, ...seen.shape, action: z.literal('move'), categoryId: uuid.nullable() }),
  z.strictObject({ boardId, ...seen.shape, action: z.literal('rename'), name: z.string() }),
  z.strictObject({ boardId, ...seen.shape, action: z.enum(['remove', 'restore']) }),
]);
/**
 * The action and category are given once for the whole selection. Renaming is missing because a
 * single name can't serve many files.
 */
const items = z.discriminatedUnion('action', [
  z.strictObject({
    boardId,
    items: z.array(seen).min(1).max(1000),
    action: z.literal('move'),
    categoryId: uuid.nullable(),
  }),
  z.strictObject({ boardId, items: z.array(seen).min(1).max(1000), action: z.enum(['remove', 'restore']) }),
]);
const copies = z.strictObject({ boardId, ids: z.array(uuid).min(1).max(100), targetBoardId: boardId });

/**
 * Also fits the entries of `items`, once the shared fields are spread over them.
 */
type Change = z.infer<typeof item>;

/**
 * Builds the finished LibraryFile in the database, so rows need no mapping. A query that uses it
 * must provide the aliases f for the file and b for its board.
 */
const FILE = `jsonb_build_object('id', f.id, 'boardId', f.board_id, 'boardName', b.name, 'name', f.name,
  'categoryId', f.category_id, 'sizeBytes', f.size_bytes, 'hasPreview', f.has_preview, 'revision', f.revision,
  'createdAt', f.created_at, 'updatedAt', f.updated_at)`;
/**
 * The inner join hides the files of deleted boards without changing their rows.
 */
const FILES = 'api.file_library_files f join public.boards b on b.id = f.board_id and b.deleted_at is null';
/** Guests, whose id is $2, must not see what was removed before they were invited. */
const SHOWN = `(f.removed_at is not null) = $4
  and (f.removed_at is null or internal.had_access(f.board_id, $2, f.removed_at))`;

/**
 * Reading goes through listBoard or listSpace, which serve both the current and the removed files.
 * Changes to one or many files meet in changeFiles, and both copy routes in copyFiles. The routes
 * open the transaction for changeFiles, whereas copyFiles opens its own.
 */
export const listRoutes: RouteFamily['routes'] = {
  async 'POST /api/board-file-library/list'({ user, body }, cloud) {
    const request = requireBody(oneBoard, body, INVALID);
    return { body: await listBoard(cloud, user, request) };
  },

  async 'POST /api/board-file-library/removed'({ user, body }, cloud) {
    const request = requireBody(boardOrSpace, body, INVALID);
    const list = 'space' in request ? listSpace(cloud, user, request, true) : listBoard(cloud, user, request, true);
    return { body: await list };
  },

  async 'POST /api/board-file-library/recent'({ user }, { database }) {
    // A change through changeFiles sets updated_at, so renamed, moved or restored files rise to
    // the top here.
    const found = await database.sql<{ file: LibraryFile }>(
      `select ${FILE} as file from ${FILES} where f.removed_at is null
         and $1 in (select internal.board_people(b.id)) order by f.updated_at desc limit ${RECENT}`,
      [user.id],
    );
    return { body: { items: filesOf(found) } };
  },

  async 'POST /api/board-file-library/spaces'({ user }, { database }) {
    // Groups the user's boards by space. False sorts before true, so 'personal' comes first,
    // 'shared' last, and organizations stand between them by name. The left join keeps the spaces
    // that have no organization, with a null name.
    const spaces = await database.sql<LibrarySpace>(
      `select s.space, o.name, s.space <> 'shared' as writable, s.boards,
         internal.file_categories(s.space, $1, 'files') as categories
       from (
         select internal.file_space(b.id, $1) as space,
           jsonb_agg(jsonb_build_object('id', b.id, 'name', b.name, 'home', b.home_library) order by b.name) as boards
         from public.boards b where b.deleted_at is null and $1 in (select internal.board_people(b.id)) group by 1
       ) s left join public.organizations o on o.id = s.space
       order by s.space <> 'personal', s.space = 'shared', o.name`,
      [user.id],
    );
    // Always show the personal space: users can create documents there without having a project.
    const isEmpty = !spaces.some(({ space }) => space === 'personal');
    const personal = { space: 'personal', name: null, writable: true, boards: [], categories: [] };
    // The query returns only spaces with at least one board. The added space goes in front, where
    // the query would have sorted it.
    return { body: { spaces: isEmpty ? [personal, ...spaces] : spaces } };
  },

  async 'POST /api/board-file-library/space'({ user, body }, cloud) {
    return { body: await listSpace(cloud, user, requireBody(oneSpace, body, INVALID)) };
  },

  async 'POST /api/board-file-library/item'({ user, body }, { database }) {
    const request = requireBody(item, body, INVALID);
    // This checks the board named in the request. changeFiles then looks for the file on that same
    // board, so naming a writable board gives no access to files elsewhere.
    await requireWritable(database, user, request.boardId);
    const [file] = await database.transaction((transaction) => changeFiles(transaction, user, [request]));
    return { body: file };
  },

  async 'POST /api/board-file-library/items'({ user, body }, { database }) {
    // `change` keeps boardId, action and, for a move, categoryId. They are spread over each chosen
    // file below.
    const { items: chosen, ...change } = requireBody(items, body, INVALID);
    await requireWritable(database, user, change.boardId);
    // Change all files in one transaction, so that the list stays correct after a failure.
    const changed = await database.transaction((transaction) =>
      changeFiles(
        transaction,
        user,
        chosen.map((one) => ({ ...change, ...one })),
      ),
    );
    return { body: { items: changed } };
  },

  async 'POST /api/board-file-library/copy'({ user, body }, cloud) {
    return { body: await copyFiles(cloud, user, requireBody(copies, body, INVALID)) };
  },

  async 'POST /api/board-file-library/copyToProject'({ user, body }, cloud) {
    return { body: await copyFiles(cloud, user, requireBody(copies, body, INVALID)) };
  },

  async 'POST /api/board-file-library/canvasStorage'({ user, body }, { database }) {
    const request = requireBody(z.strictObject({ boardId }), body, INVALID);
    await requireReadable(database, user, request.boardId);
    // Removed files count too, until the sweep deletes their rows, and a copy counts with its full
    // size although it shares its bytes. The casts give plain JavaScript numbers, and coalesce
    // turns the null sum of an empty board into 0.
    const [used] = await database.sql(
      `select count(*)::int as files, coalesce(sum(size_bytes), 0)::float8 as bytes
       from api.file_library_files where board_id = $1`,
      [request.boardId],
    );
    return { body: used };
  },
};

const filesOf = (rows: readonly { file: LibraryFile }[]) => rows.map(({ file }) => file);

/**
 * The parameter order must match listSpace: SHOWN expects the user as $2 and isRemoved as $4 in
 * both queries.
 */
async function listBoard(
  { database }: Cloud,
  user: CloudUser,
  { boardId, from = 0 }: z.infer<typeof oneBoard>,
  isRemoved = false,
): Promise<LibraryList> {
  await requireReadable(database, user, boardId);
  // Asks for one row more than a page holds, so that pageOf can tell whether more follow. With
  // pages of 100, the 101st row would be that sign. The id breaks ties between equal creation
  // times; without it, files could repeat or go missing between pages.
  const found = await database.sql<{ file: LibraryFile }>(
    `select ${FILE} as file from ${FILES} where f.board_id = $1 and ${SHOWN}
       order by f.created_at desc, f.id limit ${PAGE_SIZE + 1} offset $3`,
    [boardId, user.id, from, isRemoved],
  );
  // The two defaults give an empty list if no row comes back.
  const [{ categories = [] } = {}] = await database.sql<Pick<LibraryList, 'categories'>>(
    'select internal.file_categories_of_board($1, $2) as categories',
    [boardId, user.id],
  );
  return { ...pageOf(filesOf(found), from), categories, writable: await mayWrite(database, user, boardId) };
}

async function listSpace(
  { database }: Cloud,
  user: CloudUser,
  { space, from = 0 }: z.infer<typeof oneSpace>,
  isRemoved = false,
): Promise<LibraryList> {
  const found = await database.sql<{ file: LibraryFile }>(
    `select ${FILE} as file from ${FILES} where ${SHOWN} and b.id in (${BOARDS_OF_SPACE})
       order by f.created_at desc, f.id limit ${PAGE_SIZE + 1} offset $3`,
    [space, user.id, from, isRemoved],
  );
  const [{ categories = [] } = {}] = await database.sql<Pick<LibraryList, 'categories'>>(
    `select internal.file_categories($1, $2, 'files') as categories`,
    [space, user.id],
  );
  // Matches the `writable` of the spaces route. It describes the space as a whole; the change
  // routes still check the board of the file.
  return { ...pageOf(filesOf(found), from), categories, writable: space !== 'shared' };
}

/**
 * Must run inside a transaction: the row locks then last until the end, and one refusal undoes the
 * earlier changes. A file listed twice is refused as well. With revision 4 expected in both
 * entries, the first change raises it to 5, and the second finds 5 instead of 4 and answers 409.
 */
async function changeFiles(database: Sql, user: CloudUser, changes: readonly Change[]): Promise<LibraryFile[]> {
  const changed: LibraryFile[] = [];
  for (const change of changes) {
    // The lock makes a simultaneous change wait, so the revision can't move between the check and
    // the update. had_access gets the time of removal, which keeps guests from restoring what they
    // can't see; a current file counts as 'infinity'.
    const [row] = await database.sql<{ name: string; revision: number }>(
      `select name, revision from api.file_library_files
       where id = $1 and board_id = $2 and internal.had_access(board_id, $3, coalesce(removed_at, 'infinity')) for update`,
      [change.id, change.boardId, user.id],
    );
    if (!row) throw new Refusal(404, 'file_library_item_not_found');
    if (row.revision !== change.expectedRevision) throw new Refusal(409, 'file_library_item_changed');
    if (change.action === 'move') await requireCategory(database, change.boardId, change.categoryId);
    if (change.action === 'rename') requireSameFormat(row.name, change.name);
    // A column name can't be a query parameter, so it is put into the text. It comes from the
    // literals in assignmentOf, and only the value comes from the request.
    const [column, value] = assignmentOf(change);
    // Returning the updated row as f lets FILE read the new revision, which the client needs for
    // its next change. clock_timestamp moves on within a transaction, whereas now() would give all
    // files of a selection the same time.
    const [file] = await database.sql<{ file: LibraryFile }>(
      `with f as (
         update api.file_library_files set ${column} = $2, revision = revision + 1, updated_at = clock_timestamp()
         where id = $1 returning *
       ) select ${FILE} as file from f join public.boards b on b.id = f.board_id`,
      [change.id, value],
    );
    if (file) changed.push(file.file);
  }
  return changed;
}

/**
 * Removing only records a time, so restoring is a matter of clearing it. The sweep deletes the
 * row, and later its unused bytes, when that time is more than REMOVED_FILE_DAYS ago.
 */
function assignmentOf(change: Change): [column: string, value: unknown] {
  switch (change.action) {
    case 'move':
      return ['category_id', change.categoryId];
    case 'rename':
      return ['name', change.name];
    case 'remove':
      return ['removed_at', new Date()];
    case 'restore':
      return ['removed_at', null];
  }
}

/** Throws a refusal if the extension changes, because the file would open in the wrong program. */
function requireSameFormat(current: string, next: string): void {
  try {
    if (libraryFileFormat(current).extension === libraryFileFormat(next).extension) return;
  } catch (error) {
    // Either name can cause this error. Its message is passed on as the refusal code.
    throw new Refusal(400, (error as Error).message);
  }
  // Stands outside the try block, because the catch would otherwise replace this refusal with a
  // new one.
  throw new Refusal(400, 'file_library_name_invalid');
}

/**
 * Copies rows, not bytes: the new file points to the same stored object. The user needs write
 * access to the target board, while requireFile checks every source on its own board.
 */
async function copyFiles(
  { database }: Cloud,
  user: CloudUser,
  { boardId, ids, targetBoardId }: z.infer<typeof copies>,
) {
  await requireWritable(database, user, targetBoardId);
  // Copy all files in one transaction: after a failure, the user repeats the whole copy.
  return database.transaction(async (transaction) => {
    const copied: string[] = [];
    for (const source of ids) {
      await requireFile(transaction, user, boardId, source);
      // If the last response was lost, the user copies the files again.
      const [known] = await transaction.sql<{ id: string }>(
        `select copy.id from api.file_library_files copy join api.file_library_files source using (object_id, name)
         where source.id = $1 and copy.board_id = $2 and copy.board_id <> source.board_id and copy.removed_at is null
         limit 1`,
        [source, targetBoardId],
      );
      // A copy counts as known if it is on the target board with the same object and name. The
      // transaction sees its own inserts, so an id listed twice yields the same copy twice. Within
      // one board the query finds nothing, and a new copy is made each time.
      if (known) {
        copied.push(known.id);
        continue;
      }
      const id = randomUUID();
      // The category is translated for the target board, since categories differ between boards.
      // Stored bytes stay as long as any row refers to them, so the copy outlives its source.
      await transaction.sql(
        `insert into api.file_library_files
           (id, object_id, board_id, category_id, name, size_bytes, checksum_sha256, has_preview, preview_id, created_by)
         select $1, object_id, $3, internal.category_for_board(category_id, $3), name, size_bytes, checksum_sha256,
           has_preview, preview_id, $4
         from api.file_library_files where id = $2`,
        [id, source, targetBoardId, user.id],
      );
      copied.push(id);
    }
    // The new ids are in the order of the requested ones, including copies that already existed.
    return { ids: copied };
  });
}
