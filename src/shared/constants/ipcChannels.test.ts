import { describe, expect, it } from 'vitest';
import { assertIpcChannel, IPC_CHANNEL_LIST, IPC_CHANNELS } from './ipcChannels.ts';

describe('channel table', () => {
  it('lists every channel once, in table order', () => {
    expect(new Set(IPC_CHANNEL_LIST).size).toBe(IPC_CHANNEL_LIST.length);
    expect(IPC_CHANNEL_LIST[0]).toBe('admin:check-is-admin');
    expect(IPC_CHANNEL_LIST.at(-1)).toBe('library-window-close');
    expect(Object.keys(IPC_CHANNELS)).toHaveLength(55);
  });

  it('rejects names that are not in the table', () => {
    expect(assertIpcChannel('history:query')).toBe('history:query');
    expect(() => assertIpcChannel('')).toThrow('[ipc] Unknown channel: <empty>');
    expect(() => assertIpcChannel('clipboard:write-image')).toThrow('[ipc] Unknown channel: clipboard:write-image');
  });
});
