/*
 * Adapts the PowerPoint process launcher to the common engine interface by turning how the process
 * ended into a result or a coded error.
 */
import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { StartPresentationEngine } from './engine.ts';
import type { LaunchPowerPointProcess } from './powerPointProcessLauncher.ts';

export function createBoardDocumentPowerPointEngine(launchProcess: LaunchPowerPointProcess): StartPresentationEngine {
  return (request) => {
    const { completion, terminate } = launchProcess(request);
    return {
      completion: completion.then(
        ({ exitCode, nativeCode }) => {
          // The script's own code is preferred, because the fallback to LibreOffice is decided
          // from it.
          if (exitCode !== 0) throw codedError(nativeCode ?? 'board_document_powerpoint_process_failed');
          return { converter: 'powerpoint' as const };
        },
        (cause: unknown) => {
          throw codedError('board_document_powerpoint_process_failed', { cause });
        },
      ),
      terminate,
    };
  };
}
