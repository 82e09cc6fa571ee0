/**
 * Whatever way the cards of a project are copied, their documents and pictures stay on the other project when the source
 * or the account that made the copy is deleted.
 */
import { createHash } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { uuid } from '../../src/shared/records/shapes.ts';
import { deleteAccounts } from '../api/accountDeletion/index.ts';
import { findOnBoard } from '../api/assets/boards.ts';
import { startTestCloud, type TestUser } from '../api/testCloud.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let colleague: TestUser;
let people = 0;

const sql = <Row>(text: string, values: unknown[] = []) => server.cloud.database.sql<Row>(text, values);
const call = async (user: TestUser, procedure: string, ...values: unknown[]) => {
  const places = values.map((_, index) => `$${index + 1}`).join();
  const rows = await server.cloud.database.asUser(user.id, (database) =>
    database.sql<{ answer: Record<string, unknown> }>(`select ${procedure}(${places}) as answer`, values),
  );
  return rows[0]?.answer ?? {};
};
const row = (id: string, nodes: object[] = []) => ({ id, canvas_id: `cv1_${id}`, nodes_json: nodes });
const PICTURE = createHash('sha256').update('oak').digest('hex');

beforeAll(async () => {
  server = await startTestCloud();
  colleague = await server.signUp('colleague@example.com');
  await call(colleague, 'create_project_catalog_entry', colleague.id, 'proj_colleague', 'Work');
  await call(colleague, 'create_private_board_snapshot', colleague.id, 'proj_colleague', row('board_shared'));
  await sql("insert into organizations (id, name) values ('org_1', 'Studio')");
  await sql("insert into organization_members values ('org_1', $1, 'owner')", [colleague.id]);
  await sql("insert into projects_v2 (id, org_id, scope_type, name) values ('teamproj_1', 'org_1', 'team', 'Work')");
  await sql("insert into board_folders (id, project_id, name) values ('teamfolder_1', 'teamproj_1', 'Main')");
  await sql(
    `insert into boards (id, project_id, board_folder_id, real_project_id, name)
     values ('teamboard_1', 'teamfolder_1', 'teamfolder_1', 'teamproj_1', 'Lobby')`,
  );
});
afterAll(() => server.stop());

/** Creates an account with a project that has a card for each kind of document. The account is also in the team. */
async function makeSource() {
  people += 1;
  const user = await server.signUp(`person${people}@example.com`);
  const [folder, boardId] = [`proj_${people}`, `board_source_${people}`];
  await call(user, 'create_project_catalog_entry', user.id, folder, 'Work');
  const key = `users/${user.id}/assets/${PICTURE}.png`;
  await server.cloud.objects.write(server.cloud.buckets.assets, key, Buffer.from('oak'), 'image/png');
  await sql(
    `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
     values ($1, $2, $3, 'png', 'image/png', 3)`,
    [PICTURE, user.id, key],
  );
  const ids = {
    pageId: `page_source-${people}`,
    sheetId: `sheet_source_${people}`,
    documentId: `drawing_${people}`,
    officeFileId: `office_${String(people).padStart(24, '0')}`,
    libraryItemId: crypto.randomUUID(),
  };
  const nodes = Object.entries(ids).map(([field, id]) => ({ id: field, type: 'card', data: { [field]: id, boardId } }));
  await call(user, 'create_private_board_snapshot', user.id, folder, row(boardId, nodes));
  await sql(
    `insert into pages (id, board_id, user_id, title, content, sort_order) values ($1, $2, $3, 'Notes', $4, 0)`,
    [
      ids.pageId,
      boardId,
      user.id,
      JSON.stringify([{ url: `tarvexbrd-asset:${PICTURE}` }, { fileId: ids.officeFileId }]),
    ],
  );
  await sql(`select internal.insert_sheet($1, $2, 'Costs', '{}')`, [ids.sheetId, boardId]);
  await sql(`insert into api.drawing_documents (id, board_id, manifest, media_asset_ids) values ($1, $2, $3, $4)`, [
    ids.documentId,
    boardId,
    { id: ids.documentId, title: 'Plan', pages: [] },
    [PICTURE],
  ]);
  await sql(`insert into api.office_files (id, board_id, kind, title) values ($1, $2, 'docx', 'Offer')`, [
    ids.officeFileId,
    boardId,
  ]);
  await sql(
    `insert into api.file_library_files (id, object_id, board_id, name, size_bytes, checksum_sha256)
     values ($1, $1, $2, 'data.csv', 3, 'x')`,
    [ids.libraryItemId, boardId],
  );
  await sql(`insert into organization_members values ('org_1', $1, 'editor')`, [user.id]);
  await sql(
    `insert into board_memberships (board_id, member_user_id, source_invite_id) values ('board_shared', $1, $1)`,
    [user.id],
  );
  return { user, folder, boardId, nodes, ids: Object.values(ids) };
}

type Source = Awaited<ReturnType<typeof makeSource>>;

/** Returns the ids of the documents on the target. */
async function paste({ user, ids }: Source, target: string): Promise<string[]> {
  const copied = await call(user, 'rpc_board_documents_copy', ids, target, 'key');
  expect(await call(user, 'rpc_board_documents_copy', ids, target, 'key'), 'a repeated request').toEqual(copied);
  return Object.values(copied.newIds as Record<string, string>);
}

async function cardsOn(boardId: string): Promise<string[]> {
  const cards = await sql<{ id: string }>(
    'select internal.items_on_canvas(id) as id from board_canvases where board_id = $1',
    [boardId],
  );
  const [stored] = await sql<{ text: string }>(
    'select nodes_json::text as text from board_canvases where board_id = $1',
    [boardId],
  );
  expect(stored?.text, 'the copy names no other project').not.toContain('board_source');
  return cards.map(({ id }) => id);
}

const ACTIONS: Record<string, (source: Source, target: string) => Promise<string[]>> = {
  paste,
  /** Older versions pasted cards that showed the documents of the first project. */
  async 'paste by an older version'({ nodes, boardId }, target) {
    const old = nodes.map((node) => ({ ...node, data: { ...node.data, boardId: target, historyBoardId: boardId } }));
    await sql('update board_canvases set nodes_json = $2 where board_id = $1', [target, JSON.stringify(old)]);
    return nodes.map(({ data }) => Object.values(data)[0] ?? '');
  },
  async 'paste after the source was moved to the trash'(source, target) {
    await call(source.user, 'delete_board', source.user.id, source.boardId);
    return paste(source, target);
  },
  async 'copy a board'({ user, boardId }, target) {
    await sql('delete from board_canvases where board_id = $1', [target]);
    await call(user, 'rpc_board_canvas_copy', boardId, `cv1_${boardId}`, target, `cv_copy_of_${boardId}`, 'Board');
    return cardsOn(target);
  },
  async 'duplicate the project'({ user, boardId }, target) {
    await sql('delete from boards where id = $1', [target]);
    await call(user, 'rpc_project_duplicate', boardId, target, 'Copy');
    return cardsOn(target);
  },
  async 'save as a new project'({ user, folder, nodes }, target) {
    await sql('delete from boards where id = $1', [target]);
    const own = nodes.map((node) => ({ ...node, data: { ...node.data, boardId: target } }));
    await call(user, 'create_private_board_recovery_snapshot', user.id, folder, row(target, own));
    return cardsOn(target);
  },
  async 'save as a new project after it was moved to the trash'({ user, folder, boardId, nodes, ids }, target) {
    await sql('delete from boards where id = $1', [target]);
    await call(user, 'delete_board', user.id, boardId);
    const own = nodes.map((node) => ({ ...node, data: { ...node.data, boardId: target } }));
    const kept = { ...row(target, own), copied_from: boardId };
    await call(user, 'create_private_board_recovery_snapshot', user.id, folder, kept);
    const cards = await cardsOn(target);
    expect(
      cards.filter((id) => ids.includes(id)),
      'the documents of the deleted project',
    ).toEqual([]);
    return cards;
  },
};

test.each([
  ...Object.keys(ACTIONS).map((action) => [action, 'own', 'the source is purged'] as const),
  ['paste', 'board_shared', 'the source is purged'],
  ['paste', 'board_shared', 'the account is deleted'],
  ['paste', 'teamboard_1', 'the source is purged'],
  ['paste', 'teamboard_1', 'the account is deleted'],
] as const)('%s → %s: the documents stay when %s', async (action, place, afterwards) => {
  const source = await makeSource();
  const { user, folder, boardId } = source;
  const target = place === 'own' ? `board_own_${people}` : place;
  if (place === 'own') await call(user, 'create_private_board_snapshot', user.id, folder, row(target));
  const copies = await ACTIONS[action]?.(source, target);
  expect(new Set(copies).size).toBe(5);

  if (afterwards === 'the source is purged') await sql('delete from boards where id = $1', [boardId]);
  else {
    await sql(
      `insert into api.account_deletions (request_key, user_id, status, requested_at)
       values (gen_random_uuid(), $1, 'accepted', 'epoch')`,
      [user.id],
    );
    await deleteAccounts(server.cloud);
    expect(await sql('select from auth.users where id = $1', [user.id])).toEqual([]);
  }
  const kept = await sql<{ kind: string; id: string }>(
    'select kind, id from internal.documents() where id = any($1) and board_id = $2 and deleted_at is null order by kind',
    [copies, target],
  );
  expect(kept.map(({ kind }) => kind)).toEqual(['file', 'office', 'page', 'sheet', 'slides']);
  expect(uuid.safeParse(kept[0]?.id).success, 'the program accepts the id of the file').toBe(true);
  const [page] = await sql<{ content: { fileId?: string }[] }>('select content from pages where id = any($1)', [
    copies,
  ]);
  expect(copies, 'the page links to the copied file').toContain(page?.content[1]?.fileId);
  const picture = await findOnBoard(server.cloud, place === 'own' ? user : colleague, target, PICTURE);
  expect(await server.cloud.objects.head(server.cloud.buckets.assets, picture?.object_key ?? '')).not.toBeNull();
});

test('copies the slides that were drawn on an image together with its board', async () => {
  const { user, folder, boardId } = await makeSource();
  const [target, saved] = [`board_own_${people}`, `board_saved_${people}`];
  const image = { id: `media_${crypto.randomUUID()}`, type: 'mediaNode', data: { assetId: PICTURE } };
  await sql('update board_canvases set nodes_json = $2 where board_id = $1', [boardId, JSON.stringify([image])]);
  for (const [index, sourceAssetId] of [PICTURE, 'f'.repeat(64)].entries()) {
    const manifest = { title: `Markup ${index}`, pages: [], sourceAssetId, sourceNodeId: `${image.id}@1` };
    await sql('insert into api.drawing_documents (id, board_id, manifest) values ($1, $2, $3)', [
      ...[`drawing_markup_${people}_${index}`, boardId, manifest],
    ]);
  }
  await call(user, 'create_private_board_snapshot', user.id, folder, row(target));
  await call(user, 'rpc_board_canvas_copy', boardId, `cv1_${boardId}`, target, `cv_copy_of_${boardId}`, 'Board');
  const recovered = { ...row(saved, [image]), copied_from: boardId };
  await call(user, 'create_private_board_recovery_snapshot', user.id, folder, recovered);
  for (const copy of [target, saved]) {
    const slides = await sql('select title, source_node_id from api.drawing_documents where board_id = $1', [copy]);
    const [node] = await sql<{ id: string }>(
      `select node ->> 'id' as id from board_canvases, json_array_elements(nodes_json) as node where board_id = $1`,
      [copy],
    );
    expect(slides).toEqual([{ title: 'Markup 0', source_node_id: `${node?.id}@1` }]);
  }
});

test('gives each copy of an image its own marks, without those of the same image on other boards', async () => {
  const { user, folder, boardId } = await makeSource();
  const target = `board_own_${people}`;
  const [shown, internal] = ['client', 'office'].map((name) => {
    return { id: `media_${crypto.randomUUID()}`, type: 'mediaNode', data: { assetId: PICTURE, name } };
  });
  await sql('update board_canvases set nodes_json = $2 where board_id = $1', [boardId, JSON.stringify([shown])]);
  await sql('insert into board_canvases (id, board_id, name, position, nodes_json) values ($1, $2, $3, 1, $4)', [
    ...[`cv_office_${people}`, boardId, 'Office', JSON.stringify([internal])],
  ]);
  for (const node of [shown, internal]) {
    const manifest = { title: node?.data.name, pages: [], sourceAssetId: PICTURE, sourceNodeId: `${node?.id}@0` };
    await sql('insert into api.drawing_documents (id, board_id, manifest) values ($1, $2, $3)', [
      ...[`drawing_${node?.data.name}_${people}`, boardId, manifest],
    ]);
  }
  const markups = (id: string) =>
    sql<{ title: string; node: string }>(
      `select title, split_part(source_node_id, '@', 1) as node from api.drawing_documents
       where board_id = $1 and source_node_id is not null order by created_at, title`,
      [id],
    );
  await call(user, 'create_private_board_snapshot', user.id, folder, row(target));
  for (const [index, place] of [target, boardId].entries()) {
    const copyId = `cv_copy_${index}_${people}`;
    await call(user, 'rpc_board_canvas_copy', boardId, `cv1_${boardId}`, place, copyId, 'Board');
    const [copy] = await sql<{ id: string }>(
      "select node ->> 'id' as id from board_canvases, json_array_elements(nodes_json) as node where id = $1",
      [copyId],
    );
    const before =
      place === boardId ? [shown, internal].map((node) => ({ title: node?.data.name, node: node?.id })) : [];
    expect(await markups(place)).toEqual([...before, { title: 'client', node: copy?.id }]);
  }

  const pasted = [[`drawing_office_${people}`], target, 'key', boardId, { [internal?.id ?? '']: 'pasted' }];
  await call(user, 'rpc_board_documents_copy', ...pasted);
  expect(await markups(target)).toContainEqual({ title: 'office', node: 'pasted' });
});

test('lists the documents of a duplicated project in the order of the original', async () => {
  const { user, boardId, ids } = await makeSource();
  for (const table of ['sheets', 'office_files', 'drawing_documents']) {
    await sql(`update api.${table} set updated_at = '2026-01-02' where id = any($1)`, [ids]);
  }
  const pages = ['6 Final', '5 Floor', '4 Paint'];
  for (const [index, title] of pages.entries()) {
    await sql(
      `insert into pages (id, board_id, user_id, title, content, sort_order, created_at)
       values ($1, $2, $3, $4, '[]', 0, now() + $5 * interval '1 second')`,
      [`page_copied-${9 - index}-${people}`, boardId, user.id, title, index + 1],
    );
  }
  await call(user, 'rpc_project_duplicate', boardId, `board_own_${people}`, 'Copy');
  const copiedPages = await sql('select title from pages where board_id = $1 order by sort_order, created_at', [
    `board_own_${people}`,
  ]);
  expect(copiedPages).toEqual(['Notes', ...pages].map((title) => ({ title })));
  const copies = await sql<{ kind: string }>(
    "select kind from internal.documents() where board_id = $1 and updated_at = '2026-01-02' order by kind",
    [`board_own_${people}`],
  );
  expect(copies.map(({ kind }) => kind)).toEqual(['office', 'sheet', 'slides']);
});

test('copies photos from a phone that are not on the board yet', async () => {
  const { user, boardId } = await makeSource();
  const photo = {
    id: crypto.randomUUID(),
    assetId: PICTURE,
    mimeType: 'image/png',
    fileName: '',
    photoDate: '20260102',
  };
  await sql('select internal.leave_photo($1, $2, $3, $4)', [user.id, boardId, `cv1_${boardId}`, photo]);
  const target = `board_photos_${people}`;
  await call(user, 'rpc_project_duplicate', boardId, target, 'Copy');
  const canvas = `cv_photos_${people}`.padEnd(35, '0');
  await call(user, 'rpc_board_canvas_copy', boardId, `cv1_${boardId}`, target, canvas, 'Copy');
  for (const canvasId of [`cv1_${target}`, canvas]) {
    const { photos } = await call(user, 'rpc_mobile_photo_pending_placements', target, canvasId, crypto.randomUUID());
    expect(photos).toMatchObject([{ assetId: PICTURE }]);
  }
});

test('keeps the category of a copied file only where the category exists', async () => {
  const { user, folder, boardId, ids } = await makeSource();
  const own = `board_own_${people}`;
  await call(user, 'create_private_board_snapshot', user.id, folder, row(own));
  await sql("insert into organizations (id, name) values ('org_2', 'Branch')");
  await sql("insert into organization_members values ('org_2', $1, 'owner')", [user.id]);
  await sql("insert into projects_v2 (id, org_id, scope_type, name) values ('teamproj_2', 'org_2', 'team', 'Work')");
  await sql("insert into board_folders (id, project_id, name) values ('teamfolder_2', 'teamproj_2', 'Main')");
  await sql(
    `insert into boards (id, project_id, board_folder_id, real_project_id, name)
     values ('teamboard_2', 'teamfolder_2', 'teamfolder_2', 'teamproj_2', 'Hall')`,
  );
  const keepsCategory = async (from: string, target: string) => {
    const [category] = await sql<{ id: string }>(
      `insert into api.file_library_categories (id, purpose, name, owner_user_id, organization_id)
       select gen_random_uuid(), 'files', $1, user_id, internal.owning_organization(id) from boards where id = $1 returning id`,
      [from],
    );
    await sql('update api.file_library_files set board_id = $1, category_id = $2 where id = $3', [
      from,
      category?.id,
      ids[4],
    ]);
    const { newIds } = await call(user, 'rpc_board_documents_copy', [ids[4]], target, target);
    const copies = Object.values(newIds as object);
    return sql('select category_id = $2 as kept from api.file_library_files where id = any($1)', [
      copies,
      category?.id,
    ]);
  };
  expect(await keepsCategory(boardId, own)).toEqual([{ kept: true }]);
  expect(await keepsCategory(boardId, 'teamboard_1')).toEqual([{ kept: null }]);
  expect(await keepsCategory('teamboard_1', 'teamboard_2')).toEqual([{ kept: null }]);
});

test.each([true, false])(
  'keeps documents that only a project in the trash shows (purged together: %s)',
  async (isSame) => {
    const { user, folder, boardId, nodes, ids } = await makeSource();
    const trashed = `board_trashed_${people}`;
    const cards = nodes.map((node) => ({ ...node, id: `${node.id}-older` }));
    await call(user, 'create_private_board_snapshot', user.id, folder, row(trashed, cards));
    await call(user, 'delete_board', user.id, trashed);
    const places = () =>
      sql('select distinct board_id, deleted_at from internal.documents() where id = any($1) order by 1', [ids]);
    await sql('delete from boards where id = any($1)', [isSame ? [boardId, trashed] : [boardId]]);
    expect(await places()).toEqual(isSame ? [] : [{ board_id: trashed, deleted_at: null }]);
  },
);

test.each([
  [
    'the original was edited',
    (id: string) => sql('update pages set updated_at = clock_timestamp() where id = $1', [id]),
  ],
  [
    'the first copy was deleted',
    (_id: string, copy: string) => sql('update pages set deleted_at = now() where id = $1', [copy]),
  ],
])('makes another copy for a repeated paste if %s since', async (_name, change) => {
  const { user, ids } = await makeSource();
  const [pageId = ''] = ids;
  const pasteAgain = async () => {
    const { newIds } = await call(user, 'rpc_board_documents_copy', [pageId], `board_own_${people}`, 'key');
    return (newIds as Record<string, string>)[pageId] ?? '';
  };
  await call(user, 'create_private_board_snapshot', user.id, `proj_${people}`, row(`board_own_${people}`));
  const first = await pasteAgain();
  expect(await pasteAgain()).toBe(first);
  await change(pageId, first);
  expect(await pasteAgain()).not.toBe(first);
});

test.each([
  ['a page', 0, 'rpc_page_edit_acquire'],
  ['a sheet', 1, 'rpc_sheet_edit_acquire'],
  ['slides', 2, 'rpc_markup_edit_acquire'],
  ['an office file', 3, 'rpc_office_file_edit_acquire'],
])('copies %s while somebody is editing', async (_kind, index, acquire) => {
  const { user, folder, boardId, ids } = await makeSource();
  const [target, id = ''] = [`board_own_${people}`, ids[index]];
  await call(user, 'create_private_board_snapshot', user.id, folder, row(target));
  expect(await call(user, acquire, id, crypto.randomUUID())).toMatchObject({ granted: true });
  const copied = await call(user, 'rpc_board_documents_copy', [id], target, 'key', boardId);
  expect(copied).toMatchObject({ success: true });
});

test('copies nothing from a project that its owner has moved to the trash for a colleague', async () => {
  const { user, boardId, ids } = await makeSource();
  await sql(`insert into board_memberships (board_id, member_user_id, source_invite_id) values ($1, $2, $2)`, [
    boardId,
    colleague.id,
  ]);
  await sql(`insert into board_share_settings (board_id, sharing_mode) values ($1, 'shared')`, [boardId]);
  const copied = async (key: string) => {
    const { newIds } = await call(colleague, 'rpc_board_documents_copy', ids, 'board_shared', key);
    return Object.keys(newIds as object).length;
  };
  expect(await copied('before')).toBe(5);
  await call(user, 'delete_board', user.id, boardId);
  expect(await copied('after')).toBe(0);
});

test("doesn't copy private documents into a shared project where a member has added cards with their ids", async () => {
  const { user, folder, nodes } = await makeSource();
  const shared = `board_trap_${people}`;
  await call(user, 'create_private_board_snapshot', user.id, folder, row(shared, nodes));
  await sql('select internal.write_sharing_mode($1, $2)', [shared, 'shared']);
  await sql('insert into board_memberships (board_id, member_user_id, source_invite_id) values ($1, $2, $2)', [
    ...[shared, colleague.id],
  ]);
  const board = [shared, `cv1_${shared}`, shared, `cv_copy_in_${shared}`, 'Copy'];
  expect(await call(user, 'rpc_board_canvas_copy', ...board)).toMatchObject({ success: true });
  expect(await call(user, 'rpc_project_duplicate', shared, `${shared}_2`, 'Copy')).toMatchObject({ success: true });
  const boards = await sql<{ board_id: string }>(
    'select distinct board_id from internal.documents() where board_id like $1',
    [`${shared}%`],
  );
  expect(boards).toEqual([]);
});

test('deletes cut office files for good when they can no longer be restored', async () => {
  const { ids } = await makeSource();
  const filesAfter = async (days: number) => {
    await sql('update api.office_files set deleted_at = now() - make_interval(days => $2) where id = any($1)', [
      ids,
      days,
    ]);
    await sql('select internal.purge_expired_boards()');
    return sql('select from api.office_files where id = any($1)', [ids]);
  };
  expect(await filesAfter(29)).toHaveLength(1);
  expect(await filesAfter(31)).toHaveLength(0);
});

test('deletes sheets and boards for good when they can no longer be restored', async () => {
  const { boardId, ids } = await makeSource();
  await sql("insert into board_canvases (id, board_id, name, position) values ('cv_old', $1, 'Old', 1)", [boardId]);
  await sql(
    `insert into board_collaboration_documents (name, board_id, document_id, state)
     select format('board:%s:canvas:%s', board_id, id), board_id, id, '' from board_canvases where board_id = $1`,
    [boardId],
  );
  const countAfter = async (days: number) => {
    const deletedAt = new Date(Date.now() - days * 24 * 60 * 60 * 1000);
    await sql('update api.sheets set deleted_at = $2 where id = any($1)', [ids, deletedAt]);
    await sql("update board_canvases set deleted_at = $1 where id = 'cv_old'", [deletedAt]);
    await sql('select internal.purge_expired_boards()');
    const [counts] = await sql(
      `select (select count(*)::int from api.sheets where board_id = $1) as sheets,
         (select count(*)::int from board_canvases where board_id = $1) as canvases,
         (select count(*)::int from board_collaboration_documents where board_id = $1) as documents`,
      [boardId],
    );
    return counts;
  };
  expect(await countAfter(29)).toEqual({ sheets: 1, canvases: 2, documents: 2 });
  expect(await countAfter(31)).toEqual({ sheets: 0, canvases: 1, documents: 1 });
});

test.each([true, false])(
  'moves documents of a purged project to one without guests (it shows them: %s)',
  async (isShown) => {
    const { user, folder, boardId, nodes, ids } = await makeSource();
    const targets = [`board_a_guests_${people}`, `board_b_own_${people}`, `board_c_guests_${people}`];
    for (const target of targets) {
      const isOwn = target.includes('own');
      if (isOwn && !isShown) continue;
      await call(user, 'create_private_board_snapshot', user.id, folder, row(target));
      await sql('update board_canvases set nodes_json = $2 where board_id = $1', [target, JSON.stringify(nodes)]);
      if (isOwn) continue;
      await sql('insert into board_memberships (board_id, member_user_id, source_invite_id) values ($1, $2, $2)', [
        ...[target, colleague.id],
      ]);
    }
    await sql('delete from boards where id = $1', [boardId]);
    const places = await sql('select distinct board_id from internal.documents() where id = any($1)', [ids]);
    const [home] = await sql<{ id: string }>('select id from boards where user_id = $1 and home_library', [user.id]);
    expect(places).toEqual([{ board_id: isShown ? targets[1] : home?.id }]);
  },
);

test.each([
  ['a member cuts them', 'member'],
  ['the member who added them leaves', 'owner'],
] as const)('copies images and image documents on a shared project when %s', async (_case, heirRole) => {
  const { user, folder, boardId } = await makeSource();
  const member = await server.signUp(`member${people}@example.com`);
  const [author, heir] = heirRole === 'member' ? [user, member] : [member, user];
  const picture = createHash('sha256').update(boardId).digest('hex');
  const key = `users/${author.id}/assets/${picture}.png`;
  await server.cloud.objects.write(server.cloud.buckets.assets, key, Buffer.from(boardId), 'image/png');
  await sql(
    `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
     values ($1, $2, $3, 'png', 'image/png', 3)`,
    [picture, author.id, key],
  );
  const docId = `doc-${people}`;
  await sql(`insert into api.image_documents (id, user_id, save_id, doc, preview) values ($1, $2, 's', $3, $4)`, [
    ...[docId, author.id, { docId }, { assetId: picture }],
  ]);
  const target = `board_together_${people}`;
  const data = { assetId: picture, imageDocRef: { docId } };
  await call(
    user,
    'create_private_board_snapshot',
    user.id,
    folder,
    row(target, [{ id: 'n', type: 'imageDocNode', data }]),
  );
  await sql('select internal.write_sharing_mode($1, $2)', [target, 'shared']);
  await sql(`insert into board_memberships (board_id, member_user_id, source_invite_id) values ($1, $2, $2)`, [
    target,
    member.id,
  ]);
  await sql('select internal.put_pictures_on_board($1, $2, $3)', [target, author.id, [picture]]);
  await sql('select internal.place_image_documents($1, $2, $3)', [target, author.id, [docId]]);

  if (heirRole === 'member') {
    const keep = () => call(member, 'rpc_board_files_keep', target, [picture], [docId]);
    await sql('update boards set deleted_at = now() where id = $1', [target]);
    expect(await keep(), 'a deleted project').toMatchObject({ error: 'board_not_found' });
    await sql('update boards set deleted_at = null where id = $1', [target]);
    expect(await keep()).toEqual({ success: true });
    const [newest] = await sql('select user_id from internal.image_document_on($1, $2)', [target, docId]);
    expect(newest, 'the original is still the shared one').toEqual({ user_id: author.id });
  } else await sql(`update board_memberships set status = 'revoked' where board_id = $1`, [target]);
  const owned = await sql(
    `select o.asset_id, d.id from api.asset_objects o join api.objects on key = object_key
     join api.image_documents d on d.user_id = o.owner_user_id where o.owner_user_id = $1 and o.asset_id = $2`,
    [heir.id, picture],
  );
  expect(owned).toEqual([{ asset_id: picture, id: docId }]);
});

test('counts the documents that a copy lacks because a guest may have added their cards', async () => {
  const { user, folder, boardId, nodes } = await makeSource();
  const shown = `board_shows_${people}`;
  await call(user, 'create_private_board_snapshot', user.id, folder, row(shown, nodes));
  await sql(`insert into board_memberships (board_id, member_user_id, source_invite_id) values ($1, $2, $2)`, [
    shown,
    colleague.id,
  ]);
  const duplicate = (source: string) =>
    call(user, 'rpc_project_duplicate', source, `board_copy_of_${source.slice(6)}`, 'Copy');
  expect(await duplicate(boardId)).toMatchObject({ success: true, skipped: {} });
  const skipped = { document: 3, office: 1, library: 1 };
  expect(await duplicate(shown)).toMatchObject({ skipped, replay: false });
  expect(await duplicate(shown)).toMatchObject({ skipped, replay: true });
  const board = [shown, `cv1_${shown}`, boardId, `cv_copy_of_${people}`, 'Board'];
  expect(await call(user, 'rpc_board_canvas_copy', ...board)).toMatchObject({ skipped: {} });
});
