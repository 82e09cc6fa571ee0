/**
 * Stores the layered documents of the image editor. Documents of an account are open to people who share a board that
 * shows them; those of a team board are open to everybody on that board. Each save names the save that it is based on,
 * so that two computers never overwrite each other's work.
 */
import { z } from 'zod';
import type { ImageDocOperation } from '../../../src/shared/channels/imageDoc.ts';
import type { ImageDocument } from '../../../src/shared/imageEditor/imageDocument.ts';
import { assetIdsOf, imageDocId, imageDocument } from '../../../src/shared/imageEditor/imageDocumentShape.ts';
import { sha256Hex } from '../../../src/shared/records/shapes.ts';
import { teamBoardId } from '../../../src/shared/teams/teamValues.ts';
import type { Cloud, CloudUser, Database, RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { createRequestLimit } from './requestLimit.ts';

const board = { boardId: teamBoardId.optional() };
const preview = z.strictObject({ assetId: sha256Hex, mimeType: z.string().max(60) });
const newSave = { docId: imageDocId, saveId: imageDocId, doc: imageDocument, preview, ...board };

const operation = z.discriminatedUnion('operation', [
  z.strictObject({ operation: z.literal('get'), docId: imageDocId, ...board }),
  z.strictObject({ operation: z.literal('access'), boardId: teamBoardId }),
  z.strictObject({ operation: z.literal('create'), ...newSave }),
  z.strictObject({ operation: z.literal('save'), baseSaveId: imageDocId, ...newSave }),
  z.strictObject({
    operation: z.literal('copy'),
    sourceDocId: imageDocId,
    docId: imageDocId,
    saveId: imageDocId,
    ...board,
  }),
]);
type Operation = z.infer<typeof operation>;
type NewSave = Omit<Extract<ImageDocOperation, { operation: 'create' }>, 'operation'>;

interface DocumentRow {
  id: string;
  revision: number;
  save_id: string;
  doc: ImageDocument;
  preview: NewSave['preview'];
}

interface Owner {
  /** Id of the account or of the team board. */
  id: string;
  userId: string | null;
  boardId: string | null;
  organizationId: string | null;
  /** True if the user is an external editor of the team board, who may not use all files of the team. */
  isExternal: boolean;
  /** The board through which another person opens the document of an account. */
  sharedBoardId: string | null;
}

type Sql = Pick<Database, 'sql'>;
const MAX_REPORTED_ASSETS = 64;

const limit = createRequestLimit();

export const family: RouteFamily = {
  name: 'image documents',
  routes: {
    async 'POST /api/image-docs'({ user, body }, cloud) {
      const request = requireBody(operation, body, 'image_doc_request_invalid');
      if (!limit(user.id, cloud.now())) throw new Refusal(429, 'image_doc_rate_limited');
      const result = await runOperation(cloud, user, request);
      return { body: { success: true, operation: request.operation, result } };
    },
  },
};

async function runOperation(cloud: Cloud, user: CloudUser, request: Operation): Promise<unknown> {
  const rights = request.boardId ? await teamRightsOf(cloud, user, request.boardId) : null;
  if (request.operation === 'access') {
    if (!rights) return { access: 'none' };
    return { access: rights.may_edit ? 'write' : 'read' };
  }
  if (request.boardId && !rights) throw new Refusal(404, 'image_doc_board_not_found');
  if (rights && !rights.may_edit && request.operation !== 'get') throw new Refusal(403, 'image_doc_edit_forbidden');
  const own: Owner = {
    id: request.boardId ?? user.id,
    userId: request.boardId ? null : user.id,
    boardId: request.boardId ?? null,
    organizationId: rights?.organization_id ?? null,
    isExternal: rights?.authority_kind === 'external_editor',
    sharedBoardId: null,
  };
  return cloud.database.transaction(async (database) => {
    switch (request.operation) {
      case 'get': {
        const owner = await ownerOf(database, own, request.docId);
        const row = await read(database, owner, request.docId);
        if (row) await showPictures(database, owner, owner.userId, row);
        return row && { ...saveOf(row), doc: row.doc, preview: row.preview };
      }
      case 'create':
        return create(database, user, own, request);
      case 'save':
        return save(database, user, await ownerOf(database, own, request.docId), request);
      case 'copy': {
        const { sourceDocId, docId, saveId } = request;
        const [known] = await database.sql<{ of_others: boolean; is_closed: boolean; of_team: boolean }>(
          `select internal.is_image_document_of_others($1, $2) as of_others,
             internal.is_closed_image_document($3, $2) as is_closed, internal.is_image_document_of_team($3) as of_team`,
          [docId, user.id, sourceDocId],
        );
        // Programs copy the document of every node that claims to be a copy of their user. Somebody else may have added such
        // a node or its original, with the id of a private document.
        if (known?.of_others || known?.is_closed) throw conflictWith(null);
        // The source of a copy on a team board may be a private document of the user. For a document from another team
        // board, programs send its content instead.
        const source =
          (await read(database, await ownerOf(database, own, sourceDocId), sourceDocId)) ??
          (known?.of_team ? null : await read(database, { id: user.id }, sourceDocId));
        if (!source) throw new Refusal(404, 'image_doc_not_found');
        const copy = { docId, saveId, doc: { ...source.doc, docId }, preview: source.preview };
        // The pictures of the source were checked when it was saved.
        return create(database, user, { ...own, isExternal: false }, copy);
      }
    }
  });
}

async function ownerOf(database: Sql, own: Owner, docId: string): Promise<Owner> {
  if (!own.userId) return own;
  const [shared] = await database.sql<{ owner: string; owner_user_id: string; board_id: string }>(
    'select * from internal.shared_image_document($1, $2)',
    [docId, own.userId],
  );
  return shared ? { ...own, id: shared.owner, userId: shared.owner_user_id, sharedBoardId: shared.board_id } : own;
}

/**
 * Lets everybody on the board read the pictures. `userId` is the account whose storage contains them, or null for those
 * of a team.
 */
async function showPictures(
  { sql }: Sql,
  owner: Owner,
  userId: string | null,
  { id, doc }: Pick<DocumentRow, 'id' | 'doc'>,
): Promise<void> {
  const boardId = owner.sharedBoardId ?? owner.boardId;
  if (!boardId) return;
  await sql('select internal.show_document_pictures($1, $2, $3, $4)', [boardId, id, userId, [...assetIdsOf(doc)]]);
}

async function teamRightsOf(cloud: Cloud, user: CloudUser, boardId: string) {
  const [rights] = await cloud.database.sql<{ may_edit: boolean; organization_id: string; authority_kind: string }>(
    'select may_edit, organization_id, authority_kind from internal.team_rights($1, $2)',
    [boardId, user.id],
  );
  return rights ?? null;
}

async function read({ sql }: Sql, owner: Pick<Owner, 'id'>, docId: string, lock = ''): Promise<DocumentRow | null> {
  const text = `select * from api.image_documents where owner = $1 and id = $2 ${lock}`;
  const [row] = await sql<DocumentRow>(text, [owner.id, docId]);
  return row ?? null;
}

async function create(database: Sql, user: CloudUser, owner: Owner, request: NewSave) {
  const { docId, saveId, doc, preview: picture } = request;
  const [access] = await database.sql<{ lost: boolean }>('select internal.has_lost_image_document($1, $2) as lost', [
    docId,
    owner.userId,
  ]);
  // The editor then offers to save the changes as a new document.
  if (access?.lost) throw conflictWith(null);
  await requireAssets(database, user, owner, request);
  await database.sql(
    `insert into api.image_documents (id, user_id, board_id, save_id, doc, preview)
     values ($1, $2, $3, $4, $5, $6) on conflict do nothing`,
    [docId, owner.userId, owner.boardId, saveId, doc, picture],
  );
  const row = await read(database, owner, docId);
  // If the request was repeated after a lost response, the row already contains this save.
  if (row?.save_id !== saveId) throw conflictWith(row);
  return saveOf(row);
}

async function save(database: Sql, user: CloudUser, owner: Owner, request: NewSave & { baseSaveId: string }) {
  const { docId, baseSaveId, saveId, doc, preview: picture } = request;
  const row = await read(database, owner, docId, 'for update');
  if (!row) throw new Refusal(404, 'image_doc_not_found');
  if (row.save_id === saveId) return saveOf(row);
  if (row.save_id !== baseSaveId) throw conflictWith(row);
  const [access] = await database.sql<{ left: boolean }>('select internal.has_left_image_document($1, $2) as left', [
    docId,
    owner.userId === user.id ? user.id : null,
  ]);
  // The editor then offers to save the changes as a new document.
  if (access?.left) throw conflictWith(null);
  // Before the pictures are checked: those of the previous version may be used again.
  await showPictures(database, owner, owner.userId, row);
  await requireAssets(database, user, owner, request);
  const revision = row.revision + 1;
  await database.sql(
    `update api.image_documents set save_id = $3, doc = $4, preview = $5, revision = $6, updated_at = clock_timestamp()
     where owner = $1 and id = $2`,
    [owner.id, docId, saveId, doc, picture, revision],
  );
  await showPictures(database, owner, user.id, { id: docId, doc });
  return saveOf({ ...row, save_id: saveId, revision });
}

function saveOf({ id: docId, save_id: saveId, revision }: DocumentRow) {
  return { docId, saveId, revision };
}

function conflictWith(row: DocumentRow | null): Refusal {
  const details = row && { revision: row.revision, saveId: row.save_id };
  return new Refusal(409, 'image_doc_save_conflict', { details });
}

/**
 * Throws a refusal if pictures of the document are missing, because it could never be opened again. Pictures must belong
 * to the user or to the team, or be on the board already. Otherwise, somebody who only knows the id of a file could read
 * it through a document. For the same reason, external editors can't add other files of the team.
 */
async function requireAssets({ sql }: Sql, user: CloudUser, owner: Owner, save: NewSave): Promise<void> {
  const { docId, doc, preview: picture } = save;
  if (doc.docId !== docId) throw new Refusal(400, 'image_doc_request_invalid');
  const needed = [...assetIdsOf(doc), picture.assetId];
  const stored = await sql<{ asset_id: string }>(
    `select asset_id from api.asset_objects where asset_id = any($1) and (owner_user_id = $2
       or owner_organization_id = $3 and ($4::text is null or asset_id in (
         select shown.asset_id from api.team_board_assets shown where shown.board_id = $4)))
     union select asset_id from internal.objects_on_board($5) where asset_id = any($1)`,
    [
      ...[needed, owner.boardId ? null : user.id, owner.organizationId],
      ...[owner.isExternal ? owner.boardId : null, owner.sharedBoardId],
    ],
  );
  const known = new Set(stored.map(({ asset_id }) => asset_id));
  const missing = needed.filter((assetId) => !known.has(assetId));
  if (missing.length === 0) return;
  const details = { missingAssetIds: missing.slice(0, MAX_REPORTED_ASSETS) };
  throw new Refusal(409, 'image_doc_asset_unavailable', { details });
}
