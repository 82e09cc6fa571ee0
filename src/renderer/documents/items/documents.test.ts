import { describe, expect, it, vi } from 'vitest';
import { copyTargetsFor, itemCopyRequest } from './itemCopies.ts';
import { createPageEditLeases } from './pageEditLeases.ts';
import { offeredRowActions, sectionActionList } from './rowActions.ts';

describe('edit leases of pages', () => {
  const granted = { success: true, granted: true };
  const client = (answer: object = granted) => ({
    acquire: vi.fn(async () => answer),
    release: vi.fn(async () => Promise.reject(new Error('offline'))),
    status: vi.fn(async (id: string) => ({
      success: true,
      locked: id !== 'free',
      heldByCurrentUser: id === 'mine',
      holderProfile: { displayName: 'Haneul', email: 7 },
    })),
  });

  it('keeps the lease of the open editor while a list renames the page', async () => {
    const server = client();
    const leases = createPageEditLeases(server);
    await leases.hold('p');
    expect(await leases.withPageEditLease('p', async () => 'renamed')).toBe('renamed');
    expect(server.release).not.toHaveBeenCalled();
    await leases.letGo('p');
    expect(server.release).toHaveBeenCalledOnce();
  });

  it.each([
    [{ success: true, granted: false, locked: true, error: 'other' }, 'page_edit_locked'],
    [{ success: false, error: 'offline' }, 'offline'],
    [{}, 'page_edit_lease_failed'],
  ])('converts the refusal %o to the error %s', async (answer, code) => {
    const task = vi.fn();
    await expect(createPageEditLeases(client(answer)).withPageEditLease('p', task)).rejects.toThrow(code);
    expect(task).not.toHaveBeenCalled();
  });

  it('deletes a page that is already deleted, but reports other failures', async () => {
    const refuse = (error: string) => async () => ({ success: false as const, error });
    const leases = createPageEditLeases(client());
    await leases.deleteWithLease('p', refuse('page_not_found'));
    await leases.deleteWithLease('p', refuse('page_asset_release_failed'));
    await expect(leases.deleteWithLease('p', refuse('page_edit_forbidden'))).rejects.toThrow('page_edit_forbidden');
    await createPageEditLeases(client({ success: false, error: 'page_not_found' })).deleteWithLease('p', vi.fn());
  });

  it('releases a leftover lease of this window, but not the lease of another computer', async () => {
    const leases = createPageEditLeases(client());
    await leases.hold('p');
    await leases.letGo('p');
    expect(await leases.releaseLeftover('p')).toBe(true);
    const elsewhere = createPageEditLeases(client({ success: true, granted: false, locked: true }));
    expect(await elsewhere.releaseLeftover('p')).toBe(false);
    const offline = createPageEditLeases({ ...client(), acquire: () => Promise.reject(new Error('offline')) });
    expect(await offline.releaseLeftover('p')).toBe(true);
  });

  it('returns only holders other than the user', async () => {
    const holders = await createPageEditLeases(client()).readLeaseHolders(['a', 'a', '', null, 'mine', 'free']);
    expect([...holders]).toEqual([['a', { displayName: 'Haneul', email: null, avatarDataUrl: null }]]);
  });
});

it('offers other projects of the same space as targets if the user may write there', () => {
  const boards = [
    { id: 'p' },
    { id: 'b2', name: 'B' },
    { id: 'b1', name: 'B' },
    { id: 'a', name: 'A' },
    { id: 'h', name: 'H', home: true },
  ];
  const targets = (space: object) => copyTargetsFor('p', [{ space: 'personal', boards, writable: true, ...space }]);
  expect(targets({}).map(({ id }) => id)).toEqual(['a', 'b1', 'b2']);
  expect(targets({ writable: false })).toEqual([]);
  expect(targets({ space: 'shared' })).toEqual([]);
});

it('creates a copy request only if all required fields are set', () => {
  const copy = { itemId: 'i', targetBoardId: 't' };
  expect(itemCopyRequest({ ...copy, kind: 'page' })).toEqual({ ...copy, kind: 'page', title: null });
  expect(itemCopyRequest({ ...copy, kind: 'board' })).toBeNull();
  expect(itemCopyRequest({ ...copy, kind: 'slides', isTeam: true })).toBeNull();
  expect(itemCopyRequest({ ...copy, kind: 'slides', isTeam: true, sourceBoardId: 's' })).toMatchObject({
    documentSpace: { kind: 'team', boardId: 's' },
    expectedAccountUserId: null,
  });
});

it("offers the actions that the user's rights allow, in the order of the menu", () => {
  const all = { canWrite: true, canEditProject: true, canDuplicate: true, hasCopyTargets: true, canPlace: true };
  const offered = (rights: object) =>
    offeredRowActions({ kind: 'document', removalRight: null, ...all, ...rights }).join(' ');
  expect(offered({})).toBe('open rename duplicate copyTo place remove');
  expect(offered({ kind: 'slides', removalRight: true })).toBe('open rename duplicate copyTo place download');
  expect(offered({ canWrite: false, canEditProject: false })).toBe('open');

  const run = () => {};
  const list = sectionActionList({ remove: run, open: { run, disabled: true }, download: [{ run, hint: 'pdf' }, run] });
  expect(list.map(({ id, disabled }) => [id, disabled])).toEqual([
    ['open', true],
    ['download:pdf', false],
    ['download:', false],
    ['remove', false],
  ]);
});
