import { setTimeout as wait } from 'node:timers/promises';
import { BLANK_PATH } from '../pages/pageServer.ts';
import { PAGES_ORIGIN } from '../pages/requestGuard.ts';
import type { Protocol } from '../protocol.ts';

export interface NavigationRequest {
  url: string;
  mainFrame: boolean;
  /** True if a server redirected the page. */
  redirected: boolean;
}

export interface NavigationGate {
  /** Rejects if the browser doesn't support the interception. */
  readonly ready: Promise<unknown>;
  /** Calls `admits` before the page of this target, or a frame in it, navigates. */
  guard(targetId: string, admits: (request: NavigationRequest) => boolean): void;
  /** Registers a new inner frame of this target's page. */
  addFrame(frameId: string, targetId: string): void;
  forget(targetId: string): void;
}

const FRAME_PATIENCE_MS = 1_000;

/** Pauses every document request in any frame until `admits` has allowed it. */
export function createNavigationGate(protocol: Protocol, firstPage?: string): NavigationGate {
  const pages = new Map<string, (request: NavigationRequest) => boolean>();
  const innerFrames = new Map<string, string>();

  async function admits(frameId: string, url: string, redirected: boolean): Promise<boolean> {
    // New windows request these addresses before the program knows the window.
    if (url.startsWith(PAGES_ORIGIN + BLANK_PATH) || url === firstPage) return true;
    const decide = pages.get(frameId);
    if (decide) return decide({ url, mainFrame: true, redirected });
    // The notice of a new frame and the request for its first document arrive over separate connections, so the request
    // may come first.
    if (!innerFrames.has(frameId)) await wait(FRAME_PATIENCE_MS);
    return pages.get(innerFrames.get(frameId) ?? '')?.({ url, mainFrame: false, redirected }) ?? false;
  }

  protocol.on('Fetch.requestPaused', ({ requestId, request, frameId, redirectedRequestId }) => {
    admits(frameId, request.url, redirectedRequestId !== undefined)
      .then((admitted) =>
        admitted
          ? protocol.send('Fetch.continueRequest', { requestId })
          : protocol.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }),
      )
      .catch(() => {
        // The page has closed, and its request with it.
      });
  });

  return {
    ready: protocol.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] }),
    guard: (targetId, decide) => void pages.set(targetId, decide),
    addFrame: (frameId, targetId) => void innerFrames.set(frameId, targetId),
    forget(targetId) {
      pages.delete(targetId);
      for (const [frameId, owner] of innerFrames) if (owner === targetId) innerFrames.delete(frameId);
    },
  };
}
