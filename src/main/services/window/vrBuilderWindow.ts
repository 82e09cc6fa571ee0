import type { AppWindow, Desktop, WindowOptions } from '../../../desktop/contract.ts';
import type { SaveOutcome } from '../../../shared/channels/window.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { mainTexts } from '../../locales/index.ts';
import { closeOnAccountChange } from './accountFollow.ts';
import { reloadAfterCrash } from './reloadAfterCrash.ts';
import { installVrAutosaveCloseGuard, type VrAutosaveCloseGuard } from './vrAutosaveCloseGuard.ts';

export type VrBuilderOpened = { ok: true; reused: boolean } | { ok: false; error: string };
type CloseHandler = () => unknown;

export interface VrBuilderWork {
  /** Called when the window has closed, so that the code that opened it can release its resources. */
  onClosed: CloseHandler;
  /** Returns true while a tour is being published, which continues without the window. */
  isPublishing: () => boolean;
}

interface VrBuilderWindowParts {
  desktop: Pick<Desktop, 'application' | 'windows' | 'dialogs'>;
  registry: AppChannels;
  windowOptions: () => WindowOptions;
  load: (window: AppWindow, query: Record<string, string>) => Promise<void>;
  findMainWindow: () => AppWindow | null;
}

/** Manages the only VR builder window. */
export function createVrBuilderWindowKeeper() {
  let current: { window: AppWindow; closeHandlers: Set<CloseHandler>; guard: VrAutosaveCloseGuard } | null = null;
  /** Asks before the program cancels a publication whose window was closed. Returns false to keep it running. */
  let mayEndPublication = async () => true;

  return {
    isVrBuilderWindow(window: AppWindow | null | undefined): boolean {
      if (!window || window.destroyed) return false;
      return window === current?.window || window.page.url.includes('mode=vr-builder');
    },

    /** If the answer is `saved`, the VR builder window closes with the main window, without another question. */
    async saveForMainWindow(): Promise<SaveOutcome> {
      if (current) return current.guard.saveForMainWindow();
      return (await mayEndPublication()) ? 'saved' : 'canceled';
    },

    async open(parts: VrBuilderWindowParts, { onClosed, isPublishing }: VrBuilderWork): Promise<VrBuilderOpened> {
      if (current && !current.window.destroyed) {
        current.closeHandlers.add(onClosed);
        current.window.focus();
        return { ok: true, reused: true };
      }
      const parent = parts.findMainWindow();
      const window = parts.desktop.windows.create({ ...parts.windowOptions(), ...(parent && { parent }) });
      const closeHandlers = new Set([onClosed]);
      mayEndPublication = async () => !isPublishing() || confirmEndOfPublication(parts);
      const guard = installVrAutosaveCloseGuard(window, parts.registry, parts.desktop);
      current = { window, closeHandlers, guard };
      closeOnAccountChange(window, { keepWhenExpired: true });
      reloadAfterCrash(window);
      window.once('closed', () => {
        current = null;
        for (const handler of closeHandlers) runApart(handler);
      });
      try {
        await parts.load(window, { mode: 'vr-builder' });
      } catch (error) {
        const message = messageOf(error) || 'vr_builder_window_open_failed';
        console.error('[window] failed to open VR Builder window:', message);
        window.destroy();
        return { ok: false, error: message };
      }
      window.focus();
      return { ok: true, reused: false };
    },
  };
}

async function confirmEndOfPublication({ desktop, findMainWindow }: VrBuilderWindowParts): Promise<boolean> {
  const { publishing: message, unfinished } = mainTexts(desktop.application.locale).vrBuilder;
  const box = { type: 'question', message, ...unfinished, defaultId: 0, cancelId: 0 } as const;
  return (await desktop.dialogs.message({ window: findMainWindow(), ...box })) === 1;
}

function runApart(handler: CloseHandler): void {
  Promise.resolve()
    .then(handler)
    .catch(() => console.warn('[window] VR source release failed after close'));
}
