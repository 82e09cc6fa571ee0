import { describe, expect, it } from 'vitest';
import { assertIpcChannel, IPC_CHANNEL_LIST } from './ipcChannels.ts';

describe('channel table', () => {
  it('lists every channel once', () => {
    const repeated = IPC_CHANNEL_LIST.filter((channel, index) => IPC_CHANNEL_LIST.indexOf(channel) !== index);
    expect(repeated).toEqual([]);
  });

  it('rejects names that are not in the table', () => {
    expect(assertIpcChannel('history:query')).toBe('history:query');
    expect(() => assertIpcChannel('')).toThrow('[ipc] Unknown channel: <empty>');
    expect(() => assertIpcChannel('clipboard:write-image')).toThrow('[ipc] Unknown channel: clipboard:write-image');
  });
});
