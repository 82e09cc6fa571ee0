/*
 * Runs the page leases, the pages repository and the placements against a simulated server, so the
 * tests cover how these parts work together. `setUp` builds them around one stored page and one
 * account, both of which the tests may change while they run. Calls go through a test client that
 * records them, and `sent` returns their bodies by name. Many tests therefore check two things:
 * the answer that a window gets, and what did or didn't reach the server. Content can be saved
 * only after the same window has acquired the lease.
 */
import { describe, expect, it, vi } from 'vitest';
import { clientAnswering, refusal, type TestAnswer, type TestCall } from '../project/testClient.ts';
import { createPageEditLease, type PageAccount } from './pageEditLease.ts';
import { createPagesRepository } from './pagesRepository.ts';
import { createMobilePhotoPlacements, createNoteCardPlacements } from './placements.ts';

const PICTURE = 'a'.repeat(64);
const text = (words: string) => ({ type: 'paragraph', content: [{ type: 'text', text: words, styles: {} }] });
const picture = { type: 'image', props: { url: `tarvexbrd-asset:${PICTURE}` } };

/** Simulates a server with one page, "p". */
function setUp({ answers = {}, isBooked = true }: { answers?: Record<string, TestAnswer>; isBooked?: boolean } = {}) {
  // The state of the server. Content saves change this object, and tests read it or replace its
  // content directly to simulate what is stored.
  const row = { id: 'p', user_id: 'u', board_id: 'b', title: 'T', revision: 5, content: [text('old')] as object[] };
  const server = ({ name, body }: TestCall): TestAnswer => {
    // An answer given by the test replaces the default one completely, so a replaced mutation
    // would no longer change `row`.
    if (answers[name]) return answers[name];
    if (name === 'pages') return [row];
    if (name === 'rpc_page_edit_acquire') return { success: true, granted: true, leaseToken: 'secret', generation: 1 };
    if (name === 'rpc_page_create_with_lease')
      return {
        success: true,
        page: { ...row, id: body?.p_page_id, content: body?.p_content },
        lease: { leaseToken: 'secret', granted: true },
      };
    // Calls without a case of their own, such as renewing or releasing, simply succeed.
    if (name !== 'rpc_page_mutate_locked') return { success: true };
    if (body?.p_operation === 'content') {
      // Only content saves advance the revision. The first one goes from 5 to 6, while a new title
      // leaves it at 5.
      row.revision += 1;
      row.content = body.p_value as object[];
    }
    return { success: true, page: row };
  };
  const { client, calls } = clientAnswering(server);
  const account: { userId: string; generation: number } = { userId: 'u', generation: 1 };
  // Copies the account into the scope. A later change of `account` therefore doesn't reach scopes
  // that were already given out, and `isScopeCurrent` can tell them apart.
  const openAccount = async () =>
    ({ client, userId: account.userId, expectedAccountScope: { ...account } }) as unknown as PageAccount;
  const isScopeCurrent = (scope?: { generation: number } | null) => scope?.generation === account.generation;
  const lease = createPageEditLease({ openAccount, isScopeCurrent });
  // Stands in for both booking and releasing images. With `isBooked: false`, each call fails with
  // the reason "upsert".
  const booking = vi.fn(async () => ({ ok: isBooked, skipped: true, reason: 'upsert' }) as never);
  const pages = createPagesRepository({
    lease,
    openAccount,
    // Runs the write directly, so these tests don't cover the write lease of the project.
    runWrite: async ({ write }) => write(),
    references: { reconcile: booking, release: booking },
  });
  const sent = (name: string) => calls.filter((call) => call.name === name).map(({ body }) => body);
  return { lease, pages, sent, row, booking, account, openAccount, isScopeCurrent };
}

describe('the edit lease of a page', () => {
  it('belongs to the window that acquired it, and its token stays in the main process', async () => {
    const { lease, pages, sent } = setUp();
    // Searches the whole answer as text, so the token would be found under any field name.
    expect(JSON.stringify(await lease.acquire('p', 'A'))).not.toContain('secret');
    expect(await lease.renew('p', 'B')).toMatchObject({ error: 'page_edit_lease_lost' });
    expect(await pages.updatePageContent('p', [], 5, 'B')).toMatchObject({ error: 'page_edit_lease_lost' });
    // Window B was refused without a request, because the lease is looked up per window in the
    // main process.
    expect(sent('rpc_page_mutate_locked')).toEqual([]);
    // A blank title is stored as "Untitled". The server's row does have content, but a summary
    // leaves it out and says so with `contentLoaded: false`.
    expect(await pages.renamePage('p', ' ', 'A')).toMatchObject({ page: { contentLoaded: false, content: [] } });
    expect(sent('rpc_page_mutate_locked')).toMatchObject([{ p_lease_token: 'secret', p_value: 'Untitled' }]);
    await pages.softDeletePage('p', 'A');
    // Deleting the page also ends its lease, so the next change is refused.
    expect(await pages.renamePage('p', 'x', 'A')).toMatchObject({ error: 'page_edit_lease_lost' });
  });

  it('ends when the account signs out, and the same user can acquire it again at once', async () => {
    const { lease, sent, account } = setUp();
    await lease.acquire('p', 'A');
    // The same user with a new generation is a new sign-in. The lease from generation 1 no longer
    // counts.
    account.generation = 2;
    expect(await lease.release('p', 'A')).toMatchObject({ error: 'page_edit_lease_lost' });
    await lease.acquire('p', 'A');
    account.userId = 'another';
    await lease.acquire('p', 'A');
    // The server refuses the lease to all other holders until it has expired.
    const [first, again, another] = sent('rpc_page_edit_acquire').map((body) => body?.p_holder_session_id);
    // The holder id must stay the same for a user across sign-ins, or the user would be locked out
    // by their own earlier lease. Another user must get a different one.
    expect(again).toBe(first);
    expect(another).not.toBe(first);
  });

  it('is dropped when releasing it fails, but a late refusal does not drop a newer one', async () => {
    const failing = setUp({ answers: { rpc_page_edit_release: refusal('no') } });
    await failing.lease.acquire('p', 'A');
    await expect(failing.lease.release('p', 'A')).rejects.toThrow('no');
    // The server refused the release, but the window must not go on as if it still held the lease.
    expect(await failing.lease.renew('p', 'A')).toMatchObject({ error: 'page_edit_lease_lost' });

    const late = setUp({ answers: { rpc_page_edit_renew: { success: false, error: 'page_edit_lease_lost' } } });
    await late.lease.acquire('p', 'A');
    // The renewal is about the first lease, and its refusal must not remove the lease that is
    // acquired at the same time.
    await Promise.all([late.lease.renew('p', 'A'), late.lease.acquire('p', 'A')]);
    expect(await late.pages.renamePage('p', 'x', 'A')).toMatchObject({ success: true });
  });

  // In the first case the email is withheld and the name remains. In the second, the name is an
  // email address, so only the email is shown. In the third, the name is an id, so nothing is left
  // and the profile is null.
  it.each([
    [
      { holderDisplayName: 'Mina', holderEmail: 'Mina@x.kr' },
      { displayName: 'Mina', email: null, avatarDataUrl: null },
    ],
    [
      { holderDisplayName: 'm@x.kr', holderEmail: 'm@x.kr' },
      { displayName: null, email: 'm@x.kr' },
    ],
    [{ holderDisplayName: '3f2c8a52-8d5e-4b1a-9c3d-000000000001' }, null],
  ])("shows its holder's name if it is valid: %o", async (holder, holderProfile) => {
    const answers = { rpc_page_edit_status: { success: true, locked: true, ...holder } };
    const status = await setUp({ answers }).lease.status('p');
    expect(status).toMatchObject({ holderProfile });
  });
});

describe('pages', () => {
  it('are saved only from the current revision, with cleaned content', async () => {
    const { lease, pages, sent, row } = setUp();
    await lease.acquire('p', 'A');
    // The stored revision is 5. An empty string must be refused as missing and not be read as
    // revision 0.
    expect(await pages.updatePageContent('p', [], 4, 'A')).toMatchObject({ error: 'page_revision_conflict' });
    expect(await pages.updatePageContent('p', [], '', 'A')).toMatchObject({ error: 'page_revision_required' });
    expect(sent('rpc_page_mutate_locked')).toEqual([]);
    // Covers three kinds of cleaning: the null character is removed, the half surrogate pair
    // becomes U+FFFD, and the incomplete video block is dropped. The revision is then sent as the
    // text "5", which is accepted.
    const content = [text('new\0 \ud83c'), { type: 'video' }, picture];
    expect(await pages.updatePageContent('p', content, '5', 'A')).toMatchObject({ page: { revision: 6 } });
    expect(row.content).toMatchObject([text('new \ufffd'), picture]);
  });

  it('keep blocks of a newer version when other text is saved', async () => {
    const { lease, pages, row } = setUp();
    const video = { id: 'v', type: 'video', props: { url: 'https://a.example/b.mp4' }, children: [] };
    row.content = [text('old'), video];
    await lease.acquire('p', 'A');
    // The video survives because it was read from the server before. The audio block was never
    // stored, so it is dropped.
    await pages.updatePageContent('p', [text('new'), video, { type: 'audio' }], 5, 'A');
    expect(row.content).toMatchObject([text('new'), video]);
    // The user deletes the block, then undoes that.
    await pages.updatePageContent('p', [text('new')], 6, 'A');
    // The stored page has no video at this point. The block is recognised only because the
    // repository remembers it from an earlier read.
    await pages.updatePageContent('p', [text('new'), video], 7, 'A');
    expect(row.content).toMatchObject([text('new'), video]);
    // One block more than the repository normally remembers. The different names keep them from
    // counting as one block.
    const videos = Array.from({ length: 1001 }, (_, index) => ({ ...video, props: { name: `${index}` } }));
    row.content = videos;
    await pages.updatePageContent('p', videos, 8, 'A');
    expect(row.content).toHaveLength(videos.length);
  });

  it('are read without damaged blocks', async () => {
    const { pages, row } = setUp();
    // Damaged blocks are removed at each level, so the null among the children goes too. Children
    // that are null become an empty list.
    const parent = { ...text('kept'), children: [null, text('child')] };
    row.content = [null, parent, 'text', { ...text('last'), children: null }] as object[];
    const content = [
      { ...parent, children: [text('child')] },
      { ...text('last'), children: [] },
    ];
    expect(await pages.getPage('p')).toEqual(expect.objectContaining({ page: expect.objectContaining({ content }) }));
  });

  it('are restored to their previous content when registering their images fails', async () => {
    const { lease, pages, row, booking } = setUp({ isBooked: false });
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    await lease.acquire('p', 'A');
    // The save advances the revision from 5 to 6, and restoring the old content advances it to 7.
    expect(await pages.updatePageContent('p', [picture], 5, 'A')).toMatchObject({
      error: 'page_asset_reconcile_failed:upsert',
      recoveryRevisionAdvanced: true,
      page: { revision: 7 },
    });
    expect(row.content).toMatchObject([text('old')]);
    // The old content has no images, so the last booking must be for an empty list.
    expect(booking).toHaveBeenLastCalledWith(expect.objectContaining({ assetIds: [] }));
  });

  it('are created with a lease, and with empty content if the given one is invalid', async () => {
    const { pages, booking } = setUp();
    for (const content of [{}, 'no json', undefined]) {
      const created = await pages.createPage('b', '', content, 'A');
      expect(created).toMatchObject({ success: true, page: { content: [] }, editLease: { granted: true } });
    }
    // Without images there is nothing to book.
    expect(booking).not.toHaveBeenCalled();
  });

  it('are created with the id of an earlier attempt', async () => {
    const { pages } = setUp();
    const id = 'page_3f2c8a52-8d5e-4b1a-9c3d-000000000001';
    expect(await pages.createPage('b', '', [], 'A', id)).toMatchObject({ success: true, page: { id } });
    // An id from a window must match the pattern of page ids, so one with path characters is
    // refused.
    expect(await pages.createPage('b', '', [], 'A', '../p')).toMatchObject({ error: 'page_id_invalid' });
  });

  it('are listed without icons on an older server', async () => {
    let asked = 0;
    const older = setUp();
    const { client, calls } = clientAnswering(({ query }) => {
      asked += 1;
      // Refuses requests that name the icon column. The repository must ask again without it, and
      // the icon is then null.
      return query.get('select')?.includes('icon') ? refusal('column pages.icon does not exist', '42703') : [older.row];
    });
    const openAccount = async () => ({ ...(await older.openAccount()), client });
    const pages = createPagesRepository({ lease: older.lease, openAccount });
    expect(await pages.listPages('b')).toMatchObject({ pages: [{ icon: null, title: 'T' }] });
    expect(asked).toBe(calls.length);
    // The server has only "p". An order that also names "q" is refused as a whole.
    expect(await pages.reorderPages('b', ['p', 'q'])).toMatchObject({ error: 'pages_reorder_mismatch' });
  });
});

it('requests pending items with one claim id per run, and rejects invalid lists completely', async () => {
  const photoId = '3f2c8a52-8d5e-4b1a-9c3d-000000000001';
  // Zero and fractions are not valid sizes. The photo is still listed, with null for both.
  const photo = { id: photoId, assetId: PICTURE, mimeType: 'image/png', photoDate: '20260101', width: 0, height: 1.5 };
  const { openAccount, isScopeCurrent, sent } = setUp({
    answers: {
      rpc_note_card_pending_placements: { success: true, notes: [{ id: 'page_12345678', title: 'x'.repeat(300) }, {}] },
      rpc_mobile_photo_pending_placements: { success: true, photos: [photo, { ...photo, photoDate: '2026' }] },
      rpc_note_card_mark_placed: { success: true, placed: 20 },
    },
  });
  const notes = createNoteCardPlacements({ openAccount, isScopeCurrent });
  const photos = createMobilePhotoPlacements({ openAccount, isScopeCurrent });
  // The title is cut from 300 to 200 characters, and the note without an id is left out.
  expect(await notes.pending('b')).toEqual([{ id: 'page_12345678', title: 'x'.repeat(200) }]);
  await notes.pending('b');
  const claims = sent('rpc_note_card_pending_placements').map((body) => body?.p_session_id);
  // Both requests came from the same placements object, so they must carry the same claim id.
  expect(new Set(claims).size).toBe(1);
  expect(await photos.pending('b', 'cv_12345678')).toMatchObject([{ id: photoId, width: null, height: null }]);
  const ids = Array.from({ length: 20 }, (_, index) => `page_${10_000_000 + index}`);
  // Only `true` counts as a removed card, so "yes" is sent as false.
  expect(await notes.markPlaced('b', ids, 'yes')).toBe(20);
  expect(sent('rpc_note_card_mark_placed')).toMatchObject([{ p_card_removed: false }]);
  // One id more than the 20 accepted above, an id that is too short, and no ids at all. Each list
  // is rejected completely.
  for (const wrong of [[...ids, 'page_99999999'], ['page_1'], []])
    await expect(notes.markPlaced('b', wrong, true)).rejects.toThrow('note_card_placement_input_invalid');
});

it('lists photos from a phone in the order in which they were taken', async () => {
  // The input is out of order on purpose. Compared as plain text, IMG_10 would come before IMG_9,
  // so numbers in names must be compared by value. IMG_8 comes last because its date is later.
  const taken = ['20260102 IMG_8', '20260101 IMG_10', '20260101 IMG_9'].map((photo) => photo.split(' '));
  const photos = taken.map(([photoDate, fileName], index) => {
    const id = `3f2c8a52-8d5e-4b1a-9c3d-00000000000${index}`;
    return { id, assetId: PICTURE, mimeType: 'image/png', photoDate, fileName };
  });
  const server = setUp({ answers: { rpc_mobile_photo_pending_placements: { success: true, photos } } });
  const listed = await createMobilePhotoPlacements(server).pending('b', 'cv_12345678');
  expect(listed.map(({ fileName }) => fileName)).toEqual(['IMG_9', 'IMG_10', 'IMG_8']);
});
