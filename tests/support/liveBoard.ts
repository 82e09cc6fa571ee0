/** Connects the main process of a signed-in account to a shared board that several users edit at once. */
import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { expect } from 'vitest';
import { createBoardCollaborationConnectionService } from '../../src/main/services/project/collaboration/boardCollaborationConnectionService.ts';
import type { AuthSession, AuthSessionProvider } from '../../src/main/supabase/auth/authSessionProvider.ts';
import { createBoardCollaborationController } from '../../src/renderer/project/live/boardCollaborationController.ts';
import { createConnectionSlots } from '../../src/renderer/project/live/connectionSlots.ts';
import { createLiveBackEnd } from '../../src/renderer/project/live/liveBackEnd.ts';
import type { UnsentEdits } from '../../src/renderer/project/live/unsentEdits.ts';
import {
  applyRemoteUpdate,
  type CollaborationBinding,
  createCollaborationBinding,
  REMOTE_ORIGIN,
} from '../../src/shared/board/collaboration/collaborationBinding.ts';
import { commitCollaborationEnvelope } from '../../src/shared/board/collaboration/collaborationCommits.ts';
import type { BoardCommand } from '../../src/shared/board/model.ts';
import type { BoardCollaborationEvent } from '../../src/shared/channels/boardCollaboration.ts';

/** Opens the board as a program would, but without a window. */
export async function openLiveBoard(session: AuthSession, boardId: string) {
  // A copy, so that a test can replace fields of the returned `held` without changing the caller's
  // session. Nested objects such as `user` are still shared.
  const held = { ...session };
  // The test changes these fields to steer the provider below, which reads them at each call.
  // Raising `generation` from 1 to 2 makes account scopes captured earlier out of date.
  const account = { generation: 1, usable: true, mustSignInAgain: false };
  const provider = {
    getCurrentSession: () => (account.mustSignInAgain ? null : held),
    getSessionIncarnation: () => 1,
    isCurrentSessionUsable: () => account.usable && !account.mustSignInAgain,
    getReauthState: () => (account.mustSignInAgain ? { userId: held.user.id } : null),
    captureAccountScope: () => ({ userId: held.user.id, generation: account.generation }),
    isAccountScopeCurrent: ({ generation }: { generation: number }) => generation === account.generation,
  } as unknown as AuthSessionProvider;
  const service = createBoardCollaborationConnectionService({
    isDesktopEnabled: () => true,
    session: provider,
    appVersion: '1.0.0',
    revalidateMs: 50,
    connectTimeoutMs: 240_000,
  });
  // Only ever grows. `nodes` remembers how far it has read, and `last` searches the whole list.
  const events: BoardCollaborationEvent[] = [];
  // Stands in for the events of the window's page, which `reload` triggers.
  const page = new EventEmitter();
  const window = {
    id: 1,
    destroyed: false,
    once(event: string, listener: () => void) {
      page.once(event, listener);
      return () => void page.off(event, listener);
    },
    send: (_: string, event: never) => events.push(event),
  };
  // Connecting, updates and leaving all use this identity, so they concern the same connection.
  const identity = { expectedUserId: held.user.id, boardId, connectionId: randomUUID() };
  const connect = () =>
    service.connect({ ...identity, canvasId: `cv1_${boardId}`, sessionKey: randomUUID() }, window as never);
  const connected = await connect();
  if (!connected.success) throw new Error(connected.error);
  const binding: CollaborationBinding = createCollaborationBinding({ boardId, state: connected.state as Uint8Array });
  // Sends local edits to the service. Updates that came from there are left out, or they would be
  // sent straight back. A refused update fails the test at the edit that caused it.
  binding.doc.on('update', (update: Uint8Array, origin: unknown) => {
    if (origin !== REMOTE_ORIGIN)
      expect(service.applyUpdate({ ...identity, update }, window as never)).toMatchObject({ success: true });
  });
  const taken = { count: 0 };
  return {
    account,
    service,
    connected,
    events,
    held,
    identity,
    window: window as never,
    /** Applies all received events and returns the nodes with their positions. */
    nodes() {
      // Continues after the events of the previous call. Until then, received changes are only
      // stored and not yet in the binding.
      for (const event of events.slice(taken.count)) {
        if (event.type === 'document-update') applyRemoteUpdate(binding, event.update);
        if (event.type === 'document-state') applyRemoteUpdate(binding, event.state);
      }
      taken.count = events.length;
      // A node `a` at x = 40 becomes `a@40`; y is left out. Sorting makes the result independent
      // of the order of the nodes on the board.
      return binding.snapshot.nodes.map(({ id, position }) => `${id}@${position.x}`).sort();
    },
    // Doesn't apply received events itself. Call `nodes` first to see edges that others have
    // changed.
    edges: () => binding.snapshot.edges,
    edit(command: object) {
      const commands = [{ commandId: randomUUID(), ...command } as BoardCommand];
      // The commit changes the document, which triggers the listener above and so sends the edit
      // to the service.
      expect(commitCollaborationEnvelope(binding, { boardId, commands })).toMatchObject({ ok: true });
    },
    last: (type: BoardCollaborationEvent['type']) => events.findLast((event) => event.type === type),
    reload: () => void page.emit('did-navigate'),
    leave: () => service.disconnect(identity, window as never),
  };
}

/** A window with the renderer's side of the collaboration. */
export async function openLiveWindow(
  program: Awaited<ReturnType<typeof openLiveBoard>>,
  id: number,
  unsent: UnsentEdits,
  network?: EventTarget,
) {
  // Uses the service and user of the program, but connects separately through a controller of its
  // own.
  const window = createWindow(program, id, network);
  return { ...(await window.open(program.identity.boardId, unsent)), hear: window.hear, kill: window.kill };
}

/** Can open several boards, as the tabs of a window do. */
export function createWindow(
  { service, identity: { expectedUserId: userId } }: Awaited<ReturnType<typeof openLiveBoard>>,
  id: number,
  network?: EventTarget,
) {
  // Shared by all boards of this window, so each listener also gets the events of the other
  // boards.
  const listeners = new Set<(event: object, payload: never) => void>();
  const slots = createConnectionSlots();
  const window = {
    id,
    destroyed: false,
    once: () => () => {},
    send: (_channel: string, payload: never) => {
      // Delivers after the sender's current code has finished. `destroyed` is checked only then,
      // so `kill` also drops events that are already waiting.
      for (const listener of listeners) queueMicrotask(() => window.destroyed || listener({}, payload));
    },
  };
  // The channels that a controller can call, answered directly by the service. Any other channel
  // gives undefined.
  const operations: Record<string, (input: unknown, sender: never) => unknown> = {
    'board-collaboration:connect': service.connect,
    'board-collaboration:apply-update': service.applyUpdate,
    'board-collaboration:disconnect': service.disconnect,
    'board-collaboration:set-awareness': service.setAwareness,
  };
  return {
    hear(event: object) {
      // Passes an event to the listeners at once, without going through the service. It does so
      // even after `kill`.
      for (const listener of listeners) listener({}, event as never);
    },
    kill() {
      // Only sets the flag and doesn't disconnect, so the service isn't told that the window has
      // gone.
      window.destroyed = true;
    },
    async open(boardId: string, unsent: UnsentEdits) {
      const controller = createBoardCollaborationController({
        place: { userId, boardId, canvasId: `cv1_${boardId}` },
        unsent,
        slots,
        ...(network && { network }),
        invoke: (async (channel: string, input: unknown) => operations[channel]?.(input, window as never)) as never,
        onEvent: ((_channel: string, listener: never) => {
          listeners.add(listener);
          return () => listeners.delete(listener);
        }) as never,
        send: ((channel: string, input: unknown) => void operations[channel]?.(input, window as never)) as never,
      });
      // The back end is created only after the controller has opened the board.
      await controller.open();
      const backEnd = createLiveBackEnd(controller);
      const edit = (command: object) =>
        backEnd.commit({ boardId, commands: [{ commandId: randomUUID(), ...command }] } as never);
      return {
        controller,
        backEnd,
        // Returns the ids of the nodes, which are the names given to `add`. The words in a node
        // come from `wordsIn`.
        texts: () => backEnd.content.nodes.map((held) => held.id),
        add: (name: string) => edit({ type: 'nodes.add', nodes: [emptyNode(name)] }),
        remove: (name: string) => edit({ type: 'nodes.remove', ids: [name] }),
        // Gives an empty string both for a node without text and for one that doesn't exist.
        wordsIn: (id: string) => String(backEnd.content.nodes.find((held) => held.id === id)?.data.textHtml ?? ''),
        write: (id: string, textHtml: string) =>
          edit({ type: 'nodes.patch', patches: [{ id, set: { data: { textHtml } } }] }),
      };
    },
  };
}

function emptyNode(id: string) {
  return { id, type: 'noteNode', position: { x: 0, y: 0 }, data: {} };
}
