/*
 * Checks both ends of the bridge: the replies of the init handler, and the script that turns a
 * reply into the object a page can use. The handler is called directly with hand-made frames. The
 * script runs in `openPage` against a fake transport, with a plain object as the page's global
 * object. The policy module remembers that it was registered, so the tests under 'page bridge'
 * depend on their order: the first expects no script and then registers the policy, and those
 * after it need the script that this makes available.
 */
import { describe, expect, it, vi } from 'vitest';
import type { ChannelEvent, ChannelRegistry } from '../../desktop/contract.ts';
import { IPC_CHANNEL_LIST } from '../../shared/constants/ipcChannels.ts';
import type { BridgeInitReply } from './pageBridge.ts';
import {
  createRendererBridgeInitHandler,
  registerRendererBridgePolicy,
  rendererBridgeChannels,
  rendererWindowWebPreferences,
} from './rendererBridgePolicy.ts';

const PAGE = 'http://app.localhost/index.html';
/**
 * Throws when the address is undefined. The case of the closed frame relies on this: the handler
 * catches the error and answers `renderer_bridge_init_failed`.
 */
const isAppOwnUrl = (address: string) => address.startsWith(PAGE);
/**
 * A null parent marks the top frame. Even an empty object as parent counts as an inner frame,
 * because the handler tests only whether it is truthy.
 */
const frame = (url: string, parent: object | null = null) => ({ senderFrame: { url, parent } }) as ChannelEvent;

describe('init reply', () => {
  // `R2_SECRET` must not show up in the reply because it is no public flag. The value '0' must,
  // because a flag counts as set unless it is undefined.
  const answer = createRendererBridgeInitHandler({
    isAppOwnUrl,
    env: { PROJECT_WRITE_LEASE_ENABLED: '1', OFFICE_DESKTOP_ENABLED: '0', R2_SECRET: 'x' },
  });

  // A missing and an empty `mode` both look up ''. The fragment `#2` is not part of the parameter.
  // `constructor` would find an inherited member in a plain object, but the roles are in a Map, so
  // it gives 'unknown'.
  it.each([
    ['', 'main'],
    ['?mode=', 'main'],
    ['?mode=vr-builder', 'vrBuilder'],
    ['?x=1&mode=slide-document#2', 'slideDocument'],
    ['?mode=constructor', 'unknown'],
  ])('gives %s the role %s, all channels, and the flags that are set', (query, role) => {
    expect(answer(frame(PAGE + query))).toEqual({
      ok: true,
      version: 1,
      role,
      channels: rendererBridgeChannels(),
      flags: { PROJECT_WRITE_LEASE_ENABLED: '1', OFFICE_DESKTOP_ENABLED: '0' },
    });
  });

  // The inner frame has an address of the program and is still rejected, since the frame is
  // checked before the address.
  it.each([
    ['an inner frame', frame(PAGE, {}), 'renderer_bridge_frame_rejected'],
    ['no frame', { senderFrame: null }, 'renderer_bridge_frame_rejected'],
    ['a foreign page', frame('https://example.com/'), 'renderer_bridge_origin_rejected'],
    ['a closed frame', { senderFrame: {} }, 'renderer_bridge_init_failed'],
  ])('rejects %s', (_case, event, error) => {
    expect(answer(event as ChannelEvent)).toEqual({ ok: false, error });
  });
});

it('opens all channels except those for administrators', () => {
  const channels = rendererBridgeChannels();
  // Compares in one direction: whatever the bridge leaves out of the full list must begin with
  // `admin:` or `admin-`.
  expect(IPC_CHANNEL_LIST.filter((channel) => !channels.includes(channel) && !/^admin[:-]/.test(channel))).toEqual([]);
  // Channels keep the order of the channel table, and the extra ones follow it, so
  // `clipboard:write-image` comes last.
  expect([channels[0], ...channels.slice(-2)]).toEqual([
    'app:get-version',
    'library-window-close',
    'clipboard:write-image',
  ]);
  expect(channels.filter((channel) => channel.startsWith('admin:'))).toEqual([]);
});

/** Runs the bridge script as the host does and returns what the page can then access. */
function openPage(reply: unknown) {
  // Holds one listener per channel, so a size of 0 proves that the bridge has removed its
  // listener.
  const listeners = new Map<string, (...args: unknown[]) => void>();
  const transport = {
    sendSync: vi.fn(() => reply),
    invoke: vi.fn(async () => 'answer'),
    send: vi.fn(),
    on(channel: string, listener: (...args: unknown[]) => void) {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
    pathForFile: () => '/home/a/plan.png',
  };
  const page: Record<string, unknown> = {};
  const { prePageScript } = rendererWindowWebPreferences('main');
  // The parameter names matter: they replace the `transport` and `globalThis` that the script
  // refers to, so the bridge lands on `page` and not on the global object of the test run.
  new Function('transport', 'globalThis', prePageScript ?? '')(transport, page);
  // biome-ignore lint/suspicious/noExplicitAny: the page's types belong to another layer.
  return { page, transport, listeners, bridge: page.tarvexbrdBridge as any };
}

describe('page bridge', () => {
  it('exists only in windows that are created after the policy was registered', () => {
    // Must run before the registration below, which can't be undone within this module.
    expect(rendererWindowWebPreferences('main').prePageScript).toBeNull();
    const registry = { handleSync: vi.fn(), removeAllListeners: vi.fn() };
    registerRendererBridgePolicy({ registry: registry as unknown as ChannelRegistry, isAppOwnUrl });
    expect(rendererWindowWebPreferences('main').prePageScript).toContain('renderer-bridge:init');
  });

  // The number among the channels checks that an entry which is no text doesn't become usable: 42
  // is listed here and still refused below.
  const reply: BridgeInitReply = {
    ok: true,
    version: 1,
    role: 'main',
    channels: ['job:list', 'job:updated', 42 as never],
    flags: { TEAM_PLAN_ENABLED: '1' },
  };

  it('allows only the channels in the reply', async () => {
    const { bridge, transport } = openPage(reply);
    expect(await bridge.invoke('job:list', { a: 1 })).toBe('answer');
    expect(transport.invoke).toHaveBeenCalledWith('job:list', { a: 1 });
    // `['job:list']` would turn into an allowed name if it were converted to text. Values that are
    // no text appear in the message as `<invalid>`.
    for (const [channel, name] of [
      ['admin:list-users', 'admin:list-users'],
      ['constructor', 'constructor'],
      [42, '<invalid>'],
      [['job:list'], '<invalid>'],
    ]) {
      // The error is thrown at once and not delivered as a rejected promise.
      expect(() => bridge.invoke(channel)).toThrow(`[renderer-bridge] channel not allowed: ${name}`);
    }
    // The one call is the permitted one from above, so no refused channel reached the transport.
    expect(transport.invoke).toHaveBeenCalledTimes(1);
  });

  it("delivers events without the host's event object, once or until the listener is removed", () => {
    const { bridge, listeners } = openPage(reply);
    const heard = vi.fn();
    const stop = bridge.once('job:updated', heard);
    listeners.get('job:updated')?.({ id: 1 });
    // The empty object takes the place of the host's event, so page listeners still find the data
    // in their second argument.
    expect(heard).toHaveBeenCalledExactlyOnceWith({}, { id: 1 });
    expect(listeners.size).toBe(0);
    // Removing a listener that has already fired must do no harm.
    stop();
    bridge.on('job:updated', heard)();
    expect(listeners.size).toBe(0);
    expect(() => bridge.on('job:updated')).toThrow(TypeError);
  });

  it('cannot be modified by the page', () => {
    const { bridge, page } = openPage(reply);
    expect(Object.isFrozen(bridge) && Object.isFrozen(bridge.flags)).toBe(true);
    // The bridge is on the page object but not enumerable, so listing the keys doesn't reveal it.
    expect(Object.keys(page)).toEqual([]);
    expect(() => Object.defineProperty(page, 'tarvexbrdBridge', { value: 1 })).toThrow();
  });

  // The first answer carries its own error code. The other two, a reply with broken flags and no
  // reply at all, are logged as `invalid_reply`.
  it.each([{ ok: false, error: 'renderer_bridge_origin_rejected' }, { ...reply, flags: null }, null])(
    'is missing after the answer %j',
    (refused) => {
      const log = vi.spyOn(console, 'error').mockImplementation(() => {});
      expect(openPage(refused).bridge).toBeUndefined();
      expect(log).toHaveBeenCalledWith(
        '[renderer-bridge] init rejected:',
        refused && 'error' in refused ? refused.error : 'invalid_reply',
      );
      log.mockRestore();
    },
  );
});
