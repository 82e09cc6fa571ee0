/** Decides which pages get the bridge to the main process and which channels they may use. */
import type { ChannelEvent, ChannelRegistry, WindowOptions } from '../../desktop/contract.ts';
import { IPC_CHANNELS } from '../../shared/constants/ipcChannels.ts';
import { DESKTOP_PUBLIC_BOOLEAN_FLAG_KEYS, type PublicFlags } from '../../shared/constants/publicFlags.ts';
import { codedError } from '../../shared/errors/codedError.ts';
import { type BridgeInitReply, exposePageBridge } from './pageBridge.ts';

export const RENDERER_BRIDGE_INIT_CHANNEL = 'renderer-bridge:init';
export const RENDERER_BRIDGE_VERSION = 1;
export const RENDERER_BRIDGE_ROLES = Object.freeze([
  'main',
  'vrBuilder',
  'library',
  'pageDocument',
  'slideDocument',
] as const);
export type RendererBridgeRole = (typeof RENDERER_BRIDGE_ROLES)[number];

/** Maps the `mode` parameter of a page address to the role of the page. */
export const MODE_ROLES: ReadonlyMap<string, RendererBridgeRole> = new Map([
  ['', 'main'],
  ['vr-builder', 'vrBuilder'],
  ['library', 'library'],
  ['page-document', 'pageDocument'],
  ['slide-document', 'slideDocument'],
]);

const EXCLUDED_CHANNEL_GROUPS: readonly string[] = ['ADMIN'];
/** Channels that pages may use although they are not in the channel table. */
const EXTRA_RENDERER_CHANNELS: readonly string[] = ['clipboard:write-image'];

type Env = Readonly<Record<string, string | undefined>>;
type InitHandler = (event: Pick<ChannelEvent, 'senderFrame'>) => BridgeInitReply;

export interface BridgePolicyParts {
  registry: Pick<ChannelRegistry, 'handleSync' | 'removeAllListeners'>;
  isAppOwnUrl(address: string): boolean;
  env?: Env;
}

/** Windows get no bridge if they are created before this is true, or if the registration failed. */
let policyRegistered = false;

export function registerRendererBridgePolicy({ registry, ...parts }: BridgePolicyParts): InitHandler {
  if (typeof registry?.handleSync !== 'function') throw codedError('renderer_bridge_ipc_main_missing');
  const handler = createRendererBridgeInitHandler(parts);
  registry.removeAllListeners(RENDERER_BRIDGE_INIT_CHANNEL);
  registry.handleSync(RENDERER_BRIDGE_INIT_CHANNEL, handler);
  policyRegistered = true;
  return handler;
}

/**
 * Creates the handler for a page's request for the bridge. The handler must never throw: the page is blocked until it
 * gets a reply.
 */
export function createRendererBridgeInitHandler({
  isAppOwnUrl,
  env = process.env,
}: Omit<BridgePolicyParts, 'registry'>): InitHandler {
  if (typeof isAppOwnUrl !== 'function') throw codedError('renderer_bridge_origin_check_missing');
  return ({ senderFrame }) => {
    try {
      if (!senderFrame || senderFrame.parent) return { ok: false, error: 'renderer_bridge_frame_rejected' };
      const { url } = senderFrame;
      if (!isAppOwnUrl(url)) return { ok: false, error: 'renderer_bridge_origin_rejected' };
      return {
        ok: true,
        version: RENDERER_BRIDGE_VERSION,
        role: rendererBridgeRoleFromUrl(url),
        channels: [...rendererBridgeChannels()],
        flags: rendererBridgeFlags(env),
      };
    } catch {
      return { ok: false, error: 'renderer_bridge_init_failed' };
    }
  };
}

/**
 * Returns the page settings of an app window. The host isolates and sandboxes every page; this only adds the bridge.
 */
export function rendererWindowWebPreferences(role: RendererBridgeRole): Pick<WindowOptions, 'prePageScript'> {
  const bridged = policyRegistered && RENDERER_BRIDGE_ROLES.includes(role);
  return { prePageScript: bridged ? PRE_PAGE_SCRIPT : null };
}

/** The host runs this script before any script of the page and provides `transport`. */
const PRE_PAGE_SCRIPT = `(${exposePageBridge})(transport, ${JSON.stringify(RENDERER_BRIDGE_INIT_CHANNEL)});`;

export function rendererBridgeRoleFromUrl(address: string): RendererBridgeRole | 'unknown' {
  const page = URL.parse(address);
  return (page && MODE_ROLES.get(page.searchParams.get('mode') ?? '')) ?? 'unknown';
}

/** All roles may use the same channels. */
export function rendererBridgeChannels(): readonly string[] {
  return openChannels;
}

const openChannels = Object.freeze([
  ...Object.entries(IPC_CHANNELS)
    .filter(([group]) => !EXCLUDED_CHANNEL_GROUPS.includes(group))
    .flatMap(([, channels]): string[] => Object.values(channels)),
  ...EXTRA_RENDERER_CHANNELS,
]);

/** Returns the flags that are set, with their values as text. */
export function rendererBridgeFlags(env: Env): PublicFlags {
  const set = DESKTOP_PUBLIC_BOOLEAN_FLAG_KEYS.filter((flag) => env[flag] !== undefined);
  return Object.fromEntries(set.map((flag) => [flag, env[flag]]));
}
