/** Access rules for library files, and where their bytes are stored. */
import type { CloudUser, Database } from '../../contract.ts';
import { Refusal } from '../refusal.ts';

export type Sql = Pick<Database, 'sql'>;

export interface FileRow {
  id: string;
  /** Id of the stored bytes. Copies of a file share it. */
  object_id: string;
  board_id: string;
  name: string;
  size_bytes: number;
  checksum_sha256: string;
  has_preview: boolean;
}

export const PAGE_SIZE = 1000;
/** SQL for the boards in the space $1 that the account $2 can see. */
export const BOARDS_OF_SPACE = `select b.id from public.boards b where b.deleted_at is null
  and $2 in (select internal.board_people(b.id)) and internal.file_space(b.id, $2) = $1`;

/** `found` must contain one row more than a page if there is another page. */
export function pageOf<Row>(found: readonly Row[], from: number): { items: Row[]; next: number | null } {
  return { items: found.slice(0, PAGE_SIZE), next: found.length > PAGE_SIZE ? from + PAGE_SIZE : null };
}

export const fileKey = (id: string) => `file-library/files/${id}`;
export const previewKey = (id: string) => `file-library/previews/${id}`;
export const partKey = (id: string, partNumber: number) => `file-library/parts/${id}/${partNumber}`;

export async function requireReadable({ sql }: Sql, user: CloudUser, boardId: string): Promise<void> {
  const [board] = await sql('select where $2 in (select internal.board_people($1))', [boardId, user.id]);
  if (!board) throw new Refusal(404, 'file_library_board_not_found');
}

export async function mayWrite({ sql }: Sql, user: CloudUser, boardId: string): Promise<boolean> {
  const [board] = await sql(
    'select from public.boards where id = $1 and deleted_at is null and internal.may_edit_board(id, $2)',
    [boardId, user.id],
  );
  return board !== undefined;
}

export async function requireWritable(
  database: Sql,
  user: CloudUser,
  boardId: string,
  code = 'file_library_write_denied',
): Promise<void> {
  if (await mayWrite(database, user, boardId)) return;
  // The owner of a project in the trash would otherwise read that the permission is missing.
  await requireReadable(database, user, boardId);
  throw new Refusal(403, code);
}

/** Returns the file. Throws a refusal if the user may not read it. */
export async function requireFile(database: Sql, user: CloudUser, boardId: string, id: string): Promise<FileRow> {
  await requireReadable(database, user, boardId);
  const [file] = await database.sql<FileRow>(
    `select id, object_id, board_id, name, size_bytes::float8 as size_bytes, checksum_sha256, has_preview
     from api.file_library_files where id = $1 and board_id = $2 and removed_at is null`,
    [id, boardId],
  );
  if (!file) throw new Refusal(404, 'file_library_item_not_found');
  return file;
}

export type CategoryPurpose = 'files' | 'documents';

/** Throws a refusal if the category can't be used for files or documents of this board. */
export async function requireCategory(
  { sql }: Sql,
  boardId: string,
  categoryId: string | null,
  purpose: CategoryPurpose = 'files',
): Promise<void> {
  if (!categoryId) return;
  const [category] = await sql(
    'select from api.file_library_categories where id = internal.category_for_board($2, $1) and purpose = $3',
    [boardId, categoryId, purpose],
  );
  if (!category) throw new Refusal(409, 'file_library_category_removed');
}
