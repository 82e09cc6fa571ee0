import { createEncoder, toUint8Array, writeVarString, writeVarUint } from 'lib0/encoding';
import { expect, it } from 'vitest';
import {
  guestParticipantUserId,
  normalizeRemoteAwarenessStates,
} from '../../../../shared/board/collaboration/presence/participants.ts';
import { normalizeAwarenessInput, normalizeConnectInput } from './inputs.ts';
import { appendClientHelloToAuthMessage, encodeDesktopClientHello } from './transport/clientHello.ts';

const USER = '3F2C8A52-8D5E-4B1A-9C3D-0123456789AB';
const sessionOf = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const identity = { expectedUserId: USER, boardId: 'house', connectionId: sessionOf(1) };

function message(type: number, ...texts: string[]): Uint8Array {
  const encoder = createEncoder();
  writeVarString(encoder, 'board:house');
  writeVarUint(encoder, type);
  writeVarUint(encoder, 0);
  for (const text of texts) writeVarString(encoder, text);
  return toUint8Array(encoder);
}

it('adds the version only to authentication messages, and only if it is valid', () => {
  const hello = encodeDesktopClientHello('1.2.3-beta.1');
  expect(appendClientHelloToAuthMessage(message(2, 'token'), hello)).toEqual(message(2, 'token', hello ?? ''));
  const others = [message(2, 'token', 'more'), message(1, 'token'), message(2, 'token').slice(0, -2), 'text'];
  for (const other of others) expect(appendClientHelloToAuthMessage(other, hello)).toBe(other);
  const versions = ['1.2', '12345.1.1', `1.2.3+${'a'.repeat(65)}`, undefined];
  expect(versions.map(encodeDesktopClientHello)).toEqual([null, null, null, null]);
});

it.each([
  ['boardId', { boardId: ' house' }, 'board_id'],
  ['canvasId', { canvasId: 'cv1_garden' }, 'canvas_id'],
  ['connectionId', { connectionId: 'one' }, 'connection_id'],
  ['sessionKey', { sessionKey: '' }, 'session_key'],
  ['initialState', { initialState: new Uint8Array() }, 'initial_state'],
])('rejects a connect with an invalid %s', (_field, change, word) => {
  const input = { ...identity, canvasId: 'cv1_house', sessionKey: 'key', initialState: new Uint8Array([1]) };
  expect(normalizeConnectInput(input)).toEqual({ ...input, expectedUserId: USER.toLowerCase() });
  expect(() => normalizeConnectInput({ ...input, ...change })).toThrow(`board_collaboration_${word}_invalid`);
});

const node = { nodeId: 'a', x: 1, y: 1, baseX: 0, baseY: 0 };
const drag = { sequence: 1, released: false, nodes: [node] };

it.each([
  ['no selection', { selection: undefined }],
  ['half a cursor', { cursor: { x: 1 } }],
  ['a cursor with a third side', { cursor: { x: 1, y: 1, z: 1 } }],
  ['a node dragged from nowhere', { drag: { ...drag, nodes: [{ ...node, baseY: undefined }] } }],
  ['the same node twice', { drag: { ...drag, nodes: [node, node] } }],
  ['too large a selection', { selection: Array.from({ length: 201 }, (_, index) => `node-${index}`) }],
])('refuses presence with %s', (_case, change) => {
  const input = { ...identity, cursor: null, selection: ['a'], drag };
  expect(normalizeAwarenessInput(input)).toMatchObject({ cursor: null, selection: ['a'], drag });
  expect(() => normalizeAwarenessInput({ ...input, ...change })).toThrow('board_collaboration_awareness_invalid');
});

it('lists each participant with valid presence once, and gives guests ids that no account has', () => {
  const state = { actorUserId: USER, sessionId: sessionOf(3), cursor: null, selection: [], later: 'field' };
  const listed = normalizeRemoteAwarenessStates(
    [
      { ...state, editingNodeId: 7 },
      { ...state, selection: ['second'] },
      { ...state, sessionId: sessionOf(1) },
      { ...state, sessionId: sessionOf(4), drag: { ...drag, extra: 1 } },
      { ...state, sessionId: sessionOf(2), actorUserId: null, guestId: 'A'.repeat(22), guestName: '지우' },
      { ...state, sessionId: sessionOf(5), actorUserId: null, guestId: 'A', guestName: 'Jiu' },
    ],
    sessionOf(1),
  );
  expect(listed).toEqual([
    {
      actorUserId: '00000000-0000-5000-8000-000000000000',
      guestName: '지우',
      sessionId: sessionOf(2),
      cursor: null,
      selection: [],
    },
    { actorUserId: USER.toLowerCase(), sessionId: sessionOf(3), cursor: null, selection: [] },
  ]);
  expect(guestParticipantUserId('A'.repeat(21))).toBeNull();
  const crowd = Array.from({ length: 300 }, (_, index) => ({ ...state, sessionId: sessionOf(index + 10) }));
  expect(normalizeRemoteAwarenessStates(crowd, sessionOf(1))).toHaveLength(64);
});
