import type { LibraryTab } from '../../shared/channels/library.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import { invokeMain } from '../bridge/index.ts';

/** Opens the library in its own window. */
export function openLibrary(tab?: LibraryTab): void {
  invokeMain('open-library-window', tab && { tab }).catch((error: unknown) =>
    console.warn('[library] its window does not open:', messageOf(error)),
  );
}
