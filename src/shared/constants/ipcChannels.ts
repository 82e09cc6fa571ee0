import { ipcChannelsData } from './ipcChannelsData.ts';

export const IPC_CHANNELS = ipcChannelsData;

/** The names of all channels, in the order of the table. */
export const IPC_CHANNEL_LIST: readonly string[] = Object.freeze(
  Object.values(IPC_CHANNELS).flatMap((group): string[] => Object.values(group)),
);

const knownChannels = new Set(IPC_CHANNEL_LIST);

export function assertIpcChannel<Name extends string>(channel: Name): Name {
  if (!knownChannels.has(channel)) throw new Error(`[ipc] Unknown channel: ${channel || '<empty>'}`);
  return channel;
}
