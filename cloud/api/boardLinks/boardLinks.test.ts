/**
 * Tests guests with the real collaboration server: how they join, what they can access, and when they are disconnected.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { HocuspocusProvider, HocuspocusProviderWebsocket } from '@hocuspocus/provider';
import { createClient } from '@supabase/supabase-js';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { Awareness } from 'y-protocols/awareness';
import * as Y from 'yjs';
import { type CollectionTypes, documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { GUEST_ROUTES, type GuestOpening, type OpenedGuestBoard } from '../../../src/shared/board/guestPage.ts';
import type { PublicBoardLink } from '../../../src/shared/channels/publicBoardLink.ts';
import { recordOf } from '../../../src/shared/records/looseValues.ts';
import type { CloudControl } from '../../contract.ts';
import { startCloud } from '../../start.ts';

/**
 * The tests share one server, one database and this board, so what a test changes stays for the
 * tests after it. A test that renames, deletes or removes something has to restore whatever later
 * tests still rely on.
 */
const BOARD = 'board_house';
/**
 * The lobby and the attic are stored before the first test. The cellar gets its row only in the
 * test about slides, so no other test can open it.
 */
const [LOBBY, ATTIC, CELLAR] = ['cv_lobby0001', 'cv_attic0001', 'cv_cellar001'];
/** Each board has the card of a page. */
const PAGES: Readonly<Record<string, string>> = { [LOBBY]: 'page_of-the-lobby', [ATTIC]: 'page_of-the-attic' };
/**
 * This text is put into places that guests must not see, such as the planning of the board. Tests
 * then search raw bytes or whole answers for it, which also finds it in fields that nobody thought
 * of checking.
 */
const SECRET = 'Client budget';
/** The board stores the id of this photo, but doesn't show it. */
const SOURCE_PHOTO = 'c'.repeat(64);
const DAY_MS = 24 * 60 * 60 * 1000;

const logged: string[] = [];
let folder: string;
let cloud: CloudControl;
let ownerToken: string;
/**
 * Milliseconds by which the clock of the server runs ahead. Tests raise it to let time pass
 * without waiting, and it returns to 0 after each test.
 */
let shift = 0;
/**
 * Connections that the current test has opened. `connect` adds to the list, and the cleanup after
 * each test empties it, so a failed test leaves no guest behind who would count or receive
 * messages in the next one.
 */
const open: { destroy(): void }[] = [];

// The order matters: the account must exist and its mail link must be visited before the sign-in,
// which yields the token and the user id that the rows below refer to. Projects come before
// folders, folders before boards, and boards before canvases and pages.
beforeAll(async () => {
  for (const method of ['log', 'warn', 'error'] as const) {
    // Console output is collected from before the server starts, so that a test can later prove
    // that no link token or ticket was logged. It also no longer appears in the test output.
    vi.spyOn(console, method).mockImplementation((...words) => void logged.push(words.join(' ')));
  }
  folder = await mkdtemp(join(tmpdir(), 'board-links-'));
  // The clock is passed as a function that reads `shift` on each call. A test can therefore move
  // the time while the server is running.
  cloud = await startCloud({ folder, now: () => Date.now() + shift });
  const { SUPABASE_URL, SUPABASE_ANON_KEY } = cloud.environment;
  const { auth } = createClient(SUPABASE_URL, SUPABASE_ANON_KEY, { auth: { persistSession: false } });
  const account = { email: 'owner@example.com', password: 'correct horse' };
  await auth.signUp(account);
  const [mail] = await cloud.sql<{ link: string }>('select link from local_cloud.outbox');
  // Visiting the link from the sign-up mail completes the registration. The redirect isn't
  // followed, because only the request itself matters and the page it leads to may not be running.
  await fetch(mail?.link ?? '', { redirect: 'manual' });
  const { data } = await auth.signInWithPassword(account);
  ownerToken = data.session?.access_token ?? '';
  const owner = data.user?.id;
  await cloud.sql(
    `insert into projects_v2 (id, user_id, org_id, scope_type, name) values ('personal_x', $1, null, 'personal', 'x')`,
    [owner],
  );
  await cloud.sql(`insert into board_folders (id, project_id, name) values ('proj_1', 'personal_x', 'x')`);
  await cloud.sql(
    `insert into boards (id, user_id, project_id, board_folder_id, real_project_id, name, planning_json)
     values ($1, $2, 'proj_1', 'proj_1', 'personal_x', 'House', $3)`,
    [BOARD, owner, { notes: [{ text: SECRET }] }],
  );
  // The lobby gets position 0 and the attic position 1. Both have a single card with the id
  // `sofa`, which stores the id of its page but no title, so any title that guests see must come
  // from the `pages` row.
  for (const [position, id] of [LOBBY, ATTIC].entries()) {
    const data = { pageId: PAGES[id], sourceAssetId: SOURCE_PHOTO };
    const node = { id: 'sofa', type: 'noteNode', position: { x: 0, y: 0 }, data };
    // The id of the canvas also serves as its name. That is why guests see titles such as `House –
    // cv_lobby0001`.
    await cloud.sql(
      'insert into board_canvases (id, board_id, name, position, nodes_json) values ($1, $2, $3, $4, $5)',
      [...[id, BOARD, id, position], JSON.stringify([node])],
    );
    const content = [{ type: 'heading', content: [{ type: 'text', text: `Plans of ${id}` }] }];
    await cloud.sql(
      `insert into pages (id, board_id, user_id, title, content, sort_order) values ($1, $2, $3, 'Plans', $4, $5)`,
      [PAGES[id], BOARD, owner, JSON.stringify(content), position],
    );
  }
  // Links can only be created and opened while the board is shared. Without this line,
  // `createLink` would fail in every test.
  await cloud.sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);
});
afterEach(() => {
  shift = 0;
  // `splice(0)` returns the connections and empties the list in one step, so none is destroyed
  // again after the next test.
  for (const { destroy } of open.splice(0)) destroy();
});
afterAll(async () => {
  // The server has to stop first, since it was started with this folder and could still write to
  // it during the removal.
  await cloud.stop();
  await rm(folder, { recursive: true });
});

/**
 * Sends a request as the owner of the board. The HTTP status isn't checked: a refusal comes back
 * as JSON too, so that tests can compare its `error`. Entries in `headers` are added last and can
 * replace the defaults.
 */
async function manage(operation: string, body: object, headers: object = {}): Promise<Record<string, unknown>> {
  const response = await fetch(`${cloud.environment.PAID_AI_SERVER_BASE_URL}/api/public-board-links/${operation}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${ownerToken}`, 'content-type': 'application/json', ...headers },
    body: JSON.stringify({ boardId: BOARD, ...body }),
  });
  return (await response.json()) as Record<string, unknown>;
}

/**
 * Creates an edit link to the lobby unless `settings` say otherwise. The check for `link` makes a
 * refused request fail here with the server's answer. The token is the last part of the path in
 * the link's URL.
 */
async function createLink(settings: object = {}): Promise<PublicBoardLink & { token: string }> {
  const answer = await manage('create', { canvasId: LOBBY, kind: 'edit', ...settings });
  expect(answer).toHaveProperty('link');
  const { link } = answer as { link: PublicBoardLink };
  return { ...link, token: link.url.split('/').at(-1) ?? '' };
}

/**
 * A function, because `cloud` is still undefined when this module loads and gets its value only in
 * `beforeAll`.
 */
const pages = () => cloud.environment.VR_PUBLISH_PUBLIC_ORIGIN;

/**
 * Opens a link as a visitor without an account and returns whatever the server answers: an opened
 * board, questions to answer, or the reason why the link is closed. Tests of refusals use this,
 * the others mostly use `enter`.
 */
async function ask(token: string, answers: object = {}): Promise<GuestOpening> {
  const body = JSON.stringify({ token, ...answers });
  return (await (await fetch(pages() + GUEST_ROUTES.open, { method: 'POST', body })).json()) as GuestOpening;
}

/**
 * Like `ask`, but throws unless the board opens. The error contains the server's answer, which
 * shows why a test couldn't even begin.
 */
async function enter(token: string, name: string, answers: object = {}): Promise<OpenedGuestBoard> {
  const opened = await ask(token, { name, ...answers });
  if (opened.status !== 'open') throw new Error(JSON.stringify(opened));
  return opened;
}

/** Connects like a guest's page, but can also send messages that the page never sends. */
function connect(
  { ticket, guest }: Pick<OpenedGuestBoard, 'ticket' | 'guest'>,
  canvasId = LOBBY,
  socket = new HocuspocusProviderWebsocket({ url: pages().replace('http', 'ws') + GUEST_ROUTES.socket }),
) {
  const document = new Y.Doc();
  const ended = vi.fn<(code: number | string) => void>();
  // View links and members have no `guest`, so this is null for them and they announce no
  // presence. For others, the state must carry the id and name that the server gave to this guest,
  // as a different name gets a guest disconnected.
  const awareness = guest && new Awareness(document);
  awareness?.setLocalState({
    guestId: guest?.id,
    guestName: guest?.name,
    sessionId: crypto.randomUUID(),
    selection: [],
  });
  // The name selects the canvas, and the ticket has to permit it. Replacing `http` with `ws` in
  // the default socket's address also turns `https` into `wss`. Two providers can share a socket
  // if the caller passes one in.
  const provider = new HocuspocusProvider({
    name: `board:${BOARD}:canvas:${canvasId}`,
    document,
    awareness,
    token: ticket,
    websocketProvider: socket,
    // `ended` receives two kinds of values: a text if the ticket is refused, and a number if the
    // connection is closed. Tests that expect 4400 or 4403 therefore mean a close, while those
    // that only check for a call accept either.
    onAuthenticationFailed: ({ reason }) => ended(reason),
    onClose: ({ event }) => ended(event.code),
  });
  // A provider that is given its socket doesn't attach itself. Without this call it would never
  // join the board.
  provider.attach();
  open.push({
    destroy() {
      provider.destroy();
      socket.destroy();
    },
  });
  const nodes = () => documentTypes(document).collections.nodes.records;
  return {
    document,
    socket,
    provider,
    ended,
    nodes,
    // Waits for the first sync by waiting for exactly one card. This works only as long as each
    // test leaves a single card on the canvas. On an empty canvas, or on one with two cards, it
    // would time out.
    arrived: () => vi.waitFor(() => expect(nodes().size).toBe(1)),
  };
}

// The same key yields the same link while that link is valid. After it is revoked, the repeated
// key must create a new link, since returning the old id would hand out a link that no longer
// opens.
test('creates one link if a program repeats its request after a lost answer', async () => {
  const key = { 'idempotency-key': crypto.randomUUID() };
  const create = async () => {
    const { link } = await manage('create', { canvasId: LOBBY, kind: 'view' }, key);
    return (link as PublicBoardLink).id;
  };
  const linkId = await create();
  expect(await create()).toBe(linkId);
  await manage('revoke', { linkId });
  expect(await create()).not.toBe(linkId);
});

test('shows guests one board and nothing else of the project', async () => {
  const link = await createLink();
  const opened = await enter(link.token, 'Kim');
  const guest = connect(opened);
  await guest.arrived();
  // Searches the encoded document rather than the cards, so the planning would also be found if it
  // had been sent in some other collection.
  expect(Buffer.from(Y.encodeStateAsUpdate(guest.document)).includes(SECRET)).toBe(false);

  // The ticket was issued for the lobby. It must fail both for a canvas that exists on the same
  // board and for one that doesn't exist.
  for (const place of [ATTIC, 'cv_unknown01']) {
    const other = connect(opened, place);
    await vi.waitFor(() => expect(other.ended).toHaveBeenCalled());
    expect(other.nodes().size).toBe(0);
  }
  // A guest's ticket must not pass as the session of a member, hence 401 from the owner's API.
  const headers = { authorization: `Bearer ${opened.ticket}` };
  const asMember = await fetch(`${cloud.environment.PAID_AI_SERVER_BASE_URL}/api/public-board-links/list`, {
    method: 'POST',
    headers,
  });
  expect(asMember.status).toBe(401);
  for (const route of [GUEST_ROUTES.pictures, GUEST_ROUTES.videos]) {
    // The ticket is valid, but no card shows this file, so the answer is 404. Without a ticket it
    // is 401, before the file matters at all.
    const file = `${pages()}${route}${'a'.repeat(64)}`;
    expect((await fetch(file, { headers })).status).toBe(404);
    expect((await fetch(file)).status).toBe(401);
  }

  // Joins all columns of both tables into one text, so that a token or ticket stored in readable
  // form would be found in whichever column it is.
  const [stored] = await cloud.sql<{ rows: string }>(
    `select concat((select json_agg(l) from api.board_links l), (select json_agg(g) from api.board_link_guests g)) as rows`,
  );
  for (const secret of [link.token, opened.ticket]) {
    expect(stored?.rows).not.toContain(secret);
    expect(logged.join()).not.toContain(secret);
  }
});

test('shows guests the current title of a page that was renamed while another board was open', async () => {
  const { token } = await createLink();
  const guest = connect(await enter(token, 'Kim'));
  await guest.arrived();
  const titleOf = ({ nodes }: typeof guest) => recordOf(nodes().get('sofa')?.toJSON().data).title;
  // The first guest stays connected through all three renames, while a new one joins after each.
  // The empty title checks that a removed title also disappears instead of leaving the previous
  // one on the card.
  for (const title of ['Former client', 'New client', '']) {
    await cloud.sql('update pages set title = $1 where id = $2', [title, PAGES[LOBBY]]);
    const later = connect(await enter(token, 'Ann'));
    await vi.waitFor(() => expect([titleOf(guest), titleOf(later)]).toEqual([title, title]));
    // A new guest's document may contain `Former` only in the first round, when it is the current
    // title. In the rounds with `New client` and the empty title, finding it would mean that
    // earlier titles travel along in the document's history.
    expect(Buffer.from(Y.encodeStateAsUpdate(later.document)).includes('Former')).toBe(title === 'Former client');
  }
});

test('shows guests the new title of a page that is renamed while they have the board open', async () => {
  const { token } = await createLink();
  const guest = connect(await enter(token, 'Kim'));
  await guest.arrived();
  await cloud.sql('update pages set title = $1 where id = $2', ['Kitchen', PAGES[LOBBY]]);
  const data = () => recordOf(guest.nodes().get('sofa')?.toJSON().data);
  await vi.waitFor(() => expect(data()).toMatchObject({ title: 'Kitchen' }));
});

test('shows guests the new title of a project that is renamed while they have the board open', async () => {
  const guest = connect(await enter((await createLink()).token, 'Kim'));
  const titles: unknown[] = [];
  // Listens before waiting for the card, so that no message is missed in between.
  guest.provider.on('stateless', ({ payload }: { payload: string }) => titles.push(JSON.parse(payload)));
  await guest.arrived();
  await cloud.sql(`update boards set name = 'Villa' where id = $1`, [BOARD]);
  const title = { type: 'board-title', title: `Villa – ${LOBBY}` };
  await vi.waitFor(() => expect(titles).toContainEqual(title));
  // Restores the name, because a later test expects the title `House – cv_lobby0001`.
  await cloud.sql(`update boards set name = 'House' where id = $1`, [BOARD]);
});

test('tells guests which documents have changed, so that what was hidden disappears from their cards', async () => {
  const link = await createLink();
  const guest = connect(await enter(link.token, 'Kim'));
  const messages: { type: string; documentIds?: string[] }[] = [];
  guest.provider.on('stateless', ({ payload }: { payload: string }) => messages.push(JSON.parse(payload)));
  // Expects exactly one report that names only the lobby's page, then empties the list. Each round
  // thus needs a new message and can't pass because of an earlier one.
  const reported = () =>
    vi.waitFor(() => {
      const changes = messages.filter(({ type }) => type === 'documents-changed');
      expect(changes).toEqual([{ type: 'documents-changed', documentIds: [PAGES[LOBBY]] }]);
      messages.length = 0;
    });
  // Changes the pages of both canvases. Guests of the lobby must still hear only about the page on
  // their own board, not about the one in the attic.
  const change = (columns: string) => cloud.sql(`update pages set ${columns} where board_id = $1`, [BOARD]);
  // The first report arrives after connecting, before this test has changed anything. It has to be
  // taken off the list before the changes are counted.
  await reported();
  // The last change brings the pages back from the trash and removes the icon, which the next test
  // expects to be null.
  for (const columns of [`icon = '🛋'`, 'deleted_at = now()', 'deleted_at = null, icon = null']) {
    await change(columns);
    await reported();
  }
});

test('shows guests the beginning of a page only if its card is on their board', async () => {
  const link = await createLink();
  const { ticket } = await enter(link.token, 'Kim');
  const read = (id = '') =>
    fetch(pages() + GUEST_ROUTES.previews + id, { headers: { authorization: `Bearer ${ticket}` } });
  const lines = [{ kind: 'heading', words: `Plans of ${LOBBY}` }];
  expect(await (await read(PAGES[LOBBY])).json()).toEqual({ kind: 'page', icon: null, lines });
  // The attic's page exists and belongs to the same board, but no card in the lobby shows it. The
  // answer is the same 404 as for previews that are switched off below.
  expect((await read(PAGES[ATTIC])).status).toBe(404);
  expect((await fetch(`${pages()}${GUEST_ROUTES.previews}${PAGES[LOBBY]}`)).status).toBe(401);
  // The owners of links from earlier versions know that guests see only the titles.
  await cloud.sql('update api.board_links set shows_previews = false where id = $1', [link.id]);
  expect((await read(PAGES[LOBBY])).status).toBe(404);
});

test.each([
  ['a guest', 0, true],
  ['a guest', 31, false],
  ['a member', 0, false],
])('lets guests add a card again that %s has removed %d minutes ago: %s', async (remover, minutes, isAllowed) => {
  const guest = connect(await enter((await createLink()).token, 'Kim'));
  await guest.arrived();
  const url = `${cloud.environment.PAID_AI_SERVER_BASE_URL.replace('http', 'ws')}/api/collaboration`;
  const member = connect({ ticket: ownerToken, guest: null }, LOBBY, new HocuspocusProviderWebsocket({ url }));
  await member.arrived();
  // Copies the card before it is removed, as its shared map can't be read reliably or inserted
  // again after the deletion.
  const card = Object.entries(guest.nodes().get('sofa')?.toJSON() ?? {});
  const text = Object.entries({ id: 'text', type: 'textNode', position: { x: 0, y: 0 }, data: { textHtml: 'oak' } });
  const change = ({ document }: typeof guest, edit: (nodes: CollectionTypes) => void) =>
    document.transact(() => edit(documentTypes(document).collections.nodes));
  // A card consists of a record and an entry in the order. Both change in one transaction, so that
  // nobody receives a card with only one of them.
  const remove = (person: typeof guest, id: string) =>
    change(person, ({ records, order }) => {
      records.delete(id);
      order.delete(order.toArray().indexOf(id), 1);
    });
  const add = (person: typeof guest, nodes: Record<string, [string, unknown][]>) =>
    change(person, ({ records, order }) => {
      for (const [id, node] of Object.entries(nodes)) records.set(id, new Y.Map(node));
      order.push(Object.keys(nodes));
    });
  // Compares what the guest and the member see. When a card is refused, it must therefore also
  // vanish from the document of the guest who added it, not just stay away from the member.
  const bothShow = (ids: string[]) =>
    vi.waitFor(() => {
      for (const { nodes } of [guest, member]) expect([...nodes().keys()].sort()).toEqual(ids);
    });
  remove(remover === 'a guest' ? guest : member, 'sofa');
  await bothShow([]);
  // Moves the clock only after the deletion has reached both sides. With 31 minutes this adds
  // 1,860,000 ms, so the deletion is older than the time in which a guest may undo it.
  shift = minutes * 60_000;
  // The text must arrive even if the card may not be added.
  add(guest, { sofa: card, text });
  await bothShow(isAllowed ? ['sofa', 'text'] : ['text']);
  expect(guest.ended).not.toHaveBeenCalled();
  // Leaves only the sofa in the lobby. If the guest wasn't allowed to add it, the member does,
  // because later tests wait for exactly this one card.
  remove(member, 'text');
  if (!isAllowed) add(member, { sofa: card });
  await bothShow(['sofa']);
});

test('lets a guest undo the deletion of a card after the server has closed the board', async () => {
  const { token } = await createLink();
  const [alone, again] = [await enter(token, 'Kim'), await enter(token, 'Kim')];
  const guest = connect(alone);
  await guest.arrived();
  const { records, order } = documentTypes(guest.document).collections.nodes;
  const card = Object.entries(guest.nodes().get('sofa')?.toJSON() ?? {});
  guest.document.transact(() => {
    records.delete('sofa');
    order.delete(0, 1);
  });
  // The server must have confirmed the deletion before the guest leaves. Otherwise the change
  // could be lost with the connection and the row would keep its card.
  await vi.waitFor(() => expect(guest.provider.hasUnsyncedChanges).toBe(false));
  guest.provider.destroy();
  const nodesInRow = async () => {
    const [row] = await cloud.sql<{ count: number }>(
      'select json_array_length(nodes_json) as count from board_canvases where id = $1',
      [LOBBY],
    );
    return row?.count;
  };
  // The row is written when the last person leaves.
  await vi.waitFor(async () => expect(await nodesInRow()).toBe(0));

  const returned = connect(again);
  // `arrived` can't be used here, because the board is empty now and it waits for one card.
  await vi.waitFor(() => expect(returned.provider.isSynced).toBe(true));
  const nodes = documentTypes(returned.document).collections.nodes;
  returned.document.transact(() => {
    nodes.records.set('sofa', new Y.Map(card));
    nodes.order.push(['sofa']);
  });
  await vi.waitFor(async () => expect(await nodesInRow()).toBe(1));
});

test('shows guests the first page of slides without comments, notes next to it, cropped text and hidden pages', async () => {
  const id = 'drawing_of-the-cellar';
  const bodyOf = (pageId: string, objects: object[]) => ({ id: pageId, documentId: id, overlayJson: { objects } });
  const pin = { type: 'group', sornTool: 'review-pin', sornReview: { memo: SECRET } };
  // Lies far below the other objects and stands for a note next to the page, which guests must not
  // receive.
  const note = { type: 'i-text', text: SECRET, left: 100, top: 5_000, width: 400, height: 40 };
  const imported = { type: 'rect', sornTextLayer: { version: 1, runs: [[0, 0, 1, 1, SECRET]] } };
  const bodies = {
    master: bodyOf('master', [pin]),
    page_costs: bodyOf('page_costs', [{ type: 'i-text', text: SECRET }]),
    page_cover: bodyOf('page_cover', [
      { type: 'i-text', text: 'Cellar' },
      pin,
      note,
      imported,
      { type: 'group', objects: [imported] },
    ]),
  };
  // The hidden page comes first, so the preview has to skip it and show `page_cover`. The titles
  // contain the secret as well, since guests may read a title only where the slides display it.
  const summaries = [
    { id: 'page_costs', title: SECRET, hidden: true },
    { id: 'page_cover', title: SECRET, reviews: [{ memo: SECRET }] },
  ];
  await cloud.sql('insert into board_canvases (id, board_id, name, position, nodes_json) values ($1, $2, $1, 2, $3)', [
    ...[CELLAR, BOARD],
    JSON.stringify([{ id: 'deck', type: 'slideDocumentNode', position: { x: 0, y: 0 }, data: { documentId: id } }]),
  ]);
  await cloud.sql('insert into api.drawing_documents (id, board_id, manifest) values ($1, $2, $3)', [
    ...[id, BOARD, JSON.stringify({ id, title: 'Plans', pages: summaries })],
  ]);
  for (const [pageId, body] of Object.entries(bodies)) {
    await cloud.sql('insert into api.drawing_pages (document_id, id, revision, body) values ($1, $2, 1, $3)', [
      ...[id, pageId, JSON.stringify(body)],
    ]);
  }
  const opened = await enter((await createLink({ canvasId: CELLAR })).token, 'Kim');
  await connect(opened, CELLAR).arrived();
  const headers = { authorization: `Bearer ${opened.ticket}` };
  const readPreview = async () => (await fetch(pages() + GUEST_ROUTES.previews + id, { headers })).text();
  const preview = await readPreview();
  expect(JSON.parse(preview)).toMatchObject({
    ...{ kind: 'slides', pageCount: 1 },
    // The page number skips hidden pages.
    page: { page: { id: 'page_cover' }, pages: [{ id: 'page_cover' }] },
  });
  expect(preview).toContain('Cellar');
  expect(preview).not.toContain(SECRET);

  const save = (body: ReturnType<typeof bodyOf> & { chromeOverrides?: object }) =>
    cloud.sql('update api.drawing_pages set body = $3 where document_id = $1 and id = $2', [
      ...[id, body.id, JSON.stringify(body)],
    ]);
  // Once the master page has an object bound to the page title, the title is visible on the slide
  // and belongs in the preview. The next step switches it off for this page alone, and the same
  // title must disappear again.
  await save(bodyOf('master', [{ type: 'i-text', sornMasterBinding: 'page-title' }]));
  expect(await readPreview(), 'the master page shows the titles').toContain(SECRET);
  await save({ ...bodies.page_cover, chromeOverrides: { titleEnabled: false } });
  expect(await readPreview(), 'this page hides its title').not.toContain(SECRET);
});

// Each act is a change that the guest's page doesn't offer. The source photo is the subtle one:
// its id is stored on the card, yet that must not allow a guest to display it.
test.each<[string, (guest: ReturnType<typeof connect>) => void]>([
  ['names another page on a card', ({ nodes }) => void nodes().get('sofa')?.set('data', { pageId: PAGES[ATTIC] })],
  ['writes the planning', ({ document }) => documentTypes(document).planning.set('notes', [])],
  [
    'names a picture that is not on the board',
    ({ nodes }) =>
      nodes()
        .get('sofa')
        ?.set('data', { assetId: 'b'.repeat(64) }),
  ],
  ['shows the source photo of an AI image', ({ nodes }) => nodes().get('sofa')?.set('data', { assetId: SOURCE_PHOTO })],
  ['speaks to the windows of members', ({ provider }) => provider.sendStateless('{"type":"board-canvases-changed"}')],
  ['takes another name', ({ provider }) => provider.awareness?.setLocalStateField('guestName', 'The owner')],
])('disconnects a guest who %s', async (_case, act) => {
  const guest = connect(await enter((await createLink()).token, 'Kim'));
  await guest.arrived();
  act(guest);
  // Code 4400 stands for a forbidden message. Guests who lose their access are closed with 4403
  // instead.
  await vi.waitFor(() => expect(guest.ended).toHaveBeenCalledWith(4_400));
  // The planning must be unchanged in the database too. If the row is missing, the empty default
  // makes the check below fail with a clear message.
  const [{ planning } = { planning: '' }] = await cloud.sql<{ planning: string }>(
    'select planning_json::text as planning from boards where id = $1',
    [BOARD],
  );
  expect(planning).toContain(SECRET);
});

test('ignores a guest who replaces or removes the presence of another one', async () => {
  const { token } = await createLink();
  const [kim, ann, eve] = await Promise.all(
    ['Kim', 'Ann', 'Eve'].map(async (name) => connect(await enter(token, name))),
  );
  const [kims, anns, eves] = [kim, ann, eve].map((guest) => guest?.provider.awareness as Awareness);
  if (!kims || !anns || !eves) throw new Error('A guest has no presence.');
  await vi.waitFor(() => expect([anns.states.size, eves.states.size]).toEqual([3, 3]));
  const changed: number[] = [];
  // `change` isn't emitted when someone merely repeats an equal state, so regular signs of life
  // don't end up in the list.
  anns.on('change', (change: Record<'updated' | 'removed', number[]>) => {
    changed.push(...change.updated, ...change.removed);
  });
  const own = eves.getLocalState();
  // Eve takes over Kim's client id, first to overwrite his presence and then to remove it.
  eves.clientID = kims.clientID;
  eves.setLocalState(own);
  eves.setLocalState(null);
  // This permitted change follows the forged presence on the same connection. When Ann sees it,
  // the forgeries would have reached her as well. It replaces all data of the card, so tests that
  // need its page or source photo come earlier.
  eve?.nodes().get('sofa')?.set('data', { note: 'done' });
  await vi.waitFor(() => expect(ann?.nodes().get('sofa')?.get('data')).toEqual({ note: 'done' }));
  expect(changed).toEqual([]);
  expect(kims.getLocalState()).toMatchObject({ guestName: 'Kim' });
});

test('keeps people connected whose session id a guest copies', async () => {
  const { token } = await createLink();
  const kim = connect(await enter(token, 'Kim'));
  await kim.arrived();
  const eve = connect(await enter(token, 'Eve'));
  // Set before the connection is established, so the first presence that Kim receives from Eve
  // already has the copied id.
  eve.provider.awareness?.setLocalStateField('sessionId', kim.provider.awareness?.getLocalState()?.sessionId);
  await vi.waitFor(() => expect(kim.provider.awareness?.states.size).toBe(2));
  expect(kim.ended).not.toHaveBeenCalled();
});

test('sends live changes through a view link, but accepts none', async () => {
  const viewLink = await createLink({ kind: 'view' });
  // A view link opens without a name, and the answer has no guest.
  const opened = await ask(viewLink.token);
  expect(opened).toMatchObject({ status: 'open', title: `House – ${LOBBY}`, guest: null });
  const viewer = connect(opened as OpenedGuestBoard);
  const editor = connect(await enter((await createLink()).token, 'Kim'));
  await Promise.all([viewer.arrived(), editor.arrived()]);
  viewer.nodes().get('sofa')?.set('position', { x: 1, y: 1 });
  editor.nodes().get('sofa')?.set('data', { note: 'by the window' });
  await vi.waitFor(() => expect(viewer.nodes().get('sofa')?.get('data')).toEqual({ note: 'by the window' }));
  // The viewer moved the sofa to 1, 1 in their own document, but the editor still has it at 0, 0.
  expect(editor.nodes().toJSON()).toMatchObject({ sofa: { position: { x: 0, y: 0 } } });
});

// Every link here lasts one day and starts with the password `secret1`. Two days later it has
// expired. After a new password, the old ticket no longer helps: the guest has to answer both
// questions again.
test.each<[string, (link: PublicBoardLink) => unknown, object]>([
  ['is revoked', ({ id }) => manage('revoke', { linkId: id }), { status: 'closed', reason: 'revoked' }],
  ['expires', () => (shift = 2 * DAY_MS), { status: 'closed', reason: 'expired' }],
  [
    'gets another password',
    ({ id }) => manage('update', { linkId: id, password: 'secret2' }),
    { status: 'asks', questions: ['password', 'name'] },
  ],
])('closes open connections when their link %s', async (_case, change, expected) => {
  const link = await createLink({ days: 1, password: 'secret1' });
  const opened = await enter(link.token, 'Kim', { password: 'secret1' });
  const guest = connect(opened);
  await guest.arrived();
  await change(link);
  await vi.waitFor(() => expect(guest.ended).toHaveBeenCalledWith(4_403));
  expect(await ask(link.token, { ticket: opened.ticket })).toMatchObject(expected);
});

test('accepts the ticket of only one link per connection', async () => {
  const [lobby, attic] = [await createLink(), await createLink({ canvasId: ATTIC })];
  const guest = connect(await enter(lobby.token, 'Kim'));
  await guest.arrived();
  // This ticket would be valid on a connection of its own. It is refused because the socket
  // already carries a guest of another link.
  const other = connect(await enter(attic.token, 'Kim'), ATTIC, guest.socket);
  await vi.waitFor(() => expect(other.ended).toHaveBeenCalled());
  expect(other.nodes().size).toBe(0);
});

test('applies the guest limit to new and to connected guests', async () => {
  const link = await createLink({ maxGuests: 2 });
  const [first, second] = [connect(await enter(link.token, 'Kim')), connect(await enter(link.token, 'Lee'))];
  await Promise.all([first.arrived(), second.arrived()]);
  expect(await ask(link.token, { name: 'Park' })).toEqual({ status: 'closed', reason: 'full' });

  // Lowering the limit from 2 to 1 disconnects the guest who joined last. The one who came first
  // keeps the place.
  await manage('update', { linkId: link.id, maxGuests: 1 });
  await vi.waitFor(() => expect(second.ended).toHaveBeenCalledWith(4_403));
  expect(first.ended).not.toHaveBeenCalled();
});

test('allows only a few wrong passwords', async () => {
  const { token } = await createLink({ password: 'secret1' });
  const guess = (password: string) => ask(token, { name: 'Kim', password });
  // The ten wrong passwords are each answered as wrong. The eleventh attempt is refused even
  // though its password is correct, and 16 minutes later the same password opens the link.
  for (let count = 0; count < 10; count += 1) expect(await guess('wrong11')).toMatchObject({ problem: 'password' });
  expect(await guess('secret1')).toMatchObject({ status: 'asks', problem: 'attempts' });
  shift = 16 * 60 * 1000;
  expect(await guess('secret1')).toMatchObject({ status: 'open' });
});

test('opens a link again after its board was restored from the trash', async () => {
  const { token } = await createLink();
  await cloud.sql('update boards set deleted_at = now() where id = $1', [BOARD]);
  expect(await ask(token, { name: 'Kim' })).toEqual({ status: 'closed', reason: 'deleted' });
  await cloud.sql('update boards set deleted_at = null where id = $1', [BOARD]);
  expect(await ask(token, { name: 'Kim' })).toMatchObject({ status: 'open' });
});

test.each(['private', 'solo'])('pauses links while the project is %s', async (mode) => {
  // The previous case has left the project private, and no link can be created then. After the
  // last case it stays `solo`, so a test added below would have to share the board again first.
  await cloud.sql(`select internal.write_sharing_mode($1, 'shared')`, [BOARD]);
  const link = await createLink();
  const opened = await enter(link.token, 'Kim');
  const guest = connect(opened);
  await guest.arrived();
  await cloud.sql('select internal.write_sharing_mode($1, $2)', [BOARD, mode]);
  await vi.waitFor(() => expect(guest.ended).toHaveBeenCalledWith(4_403));
  expect(await ask(link.token, { ticket: opened.ticket })).toEqual({ status: 'closed', reason: 'paused' });
  // Uses `manage` directly, because `createLink` would fail when the answer contains no link.
  expect(await manage('create', { canvasId: LOBBY, kind: 'view' })).toMatchObject({
    error: 'public_board_link_sharing_required',
  });
});
