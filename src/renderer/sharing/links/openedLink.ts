/**
 * The invite link that opened the program. The main process keeps its token until the invitation is closed, even during
 * sign-up.
 */
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain, useMainEvent } from '../../bridge/index.ts';

const openedLink = createStore<{ token: string | null }>(() => ({ token: null }));

export function useOpenedLink(): string | null {
  // The link may have started the program.
  useEffect(() => void readOpenedLink(), []);
  useMainEvent('link-invite:opened', () => void readOpenedLink());
  return useStore(openedLink, ({ token }) => token);
}

export async function closeOpenedLink(token: string): Promise<void> {
  openedLink.setState({ token: null });
  // Keep a newer link that was opened in the meantime.
  await invokeMain('link-invite:clear-pending', { token });
  await readOpenedLink();
}

async function readOpenedLink(): Promise<void> {
  try {
    openedLink.setState({ token: (await invokeMain('link-invite:peek-pending')).token });
  } catch (error) {
    console.warn('[share] the opened invite link could not be read:', messageOf(error));
  }
}
