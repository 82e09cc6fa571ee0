/** Connects the error log to the process and the pages. */
import { messageOf } from '../../shared/errors/codedError.ts';
import type { AppChannels } from '../bridge/channels.ts';
import { type RequestJson, requestJson } from '../services/ai/server/paidAiServerClient.ts';
import { createErrorLogServerClient } from '../services/errorLog/errorLogServerClient.ts';
import { type ErrorLogService, errorLogService } from '../services/errorLog/errorLogService.ts';
import { createRendererErrorIntake } from '../services/errorLog/rendererErrorIntake.ts';
import type { ResizeLoopLog } from '../services/errorLog/resizeLoopLog.ts';
import { authSessionProvider, userIdOf } from '../supabase/auth/authSessionProvider.ts';
import { PROGRAM } from './programFacts.ts';

export interface ErrorLogging {
  /** Neither an uncaught exception nor an unhandled rejection ends the process. */
  registerProcessErrorHandlers(): void;
  /** Call this once the local database is open. From then on, the handlers record errors in it. */
  markReady(): void;
  pruneOld(): ReturnType<ErrorLogService['pruneOld']>;
  registerRendererErrorIpc(channels: Pick<AppChannels, 'handle'>, options?: { resizeLoopLog?: ResizeLoopLog }): void;
}

export function createErrorLogging({
  errorLog = errorLogService,
  processEvents = process,
  requestJsonImpl = requestJson,
}: {
  errorLog?: ErrorLogService;
  processEvents?: Pick<NodeJS.Process, 'on'>;
  requestJsonImpl?: RequestJson;
} = {}): ErrorLogging {
  let ready = false;
  // The client and the session may report errors themselves. Passing them in here avoids a circular import.
  errorLog.connect({
    currentUserId: () => userIdOf(authSessionProvider.getCurrentSession()),
    appVersion: PROGRAM.version,
    server: createErrorLogServerClient({ requestJsonImpl, accountScopeProviderImpl: authSessionProvider }),
  });

  function record(type: string, reason: unknown): void {
    if (!ready) return;
    const stack = reason instanceof Error ? reason.stack : undefined;
    errorLog.persist({ source: 'main', level: 'error', message: messageOf(reason), stack, context: { type } });
  }

  return {
    registerProcessErrorHandlers() {
      processEvents.on('uncaughtException', (error) => {
        console.error('[uncaughtException]', error);
        record('uncaughtException', error);
      });
      processEvents.on('unhandledRejection', (reason) => {
        console.warn('[unhandledRejection]', reason);
        record('unhandledRejection', reason);
      });
    },
    markReady() {
      ready = true;
    },
    pruneOld: () => errorLog.pruneOld(),
    registerRendererErrorIpc(channels, { resizeLoopLog } = {}) {
      channels.handle('log:renderer-error', createRendererErrorIntake({ errorLog, resizeLoopLog }));
    },
  };
}
