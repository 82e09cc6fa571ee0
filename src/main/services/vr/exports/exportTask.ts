/** The progress and cancellation of exports, backups and restores. */
import type { Page } from '../../../../desktop/contract.ts';
import { createThrottle } from '../../../../shared/async/throttle.ts';
import { sendEvent } from '../../../bridge/channels.ts';

export interface ExportTask {
  /** Aborted when the user cancels. */
  readonly signal: AbortSignal;
  /** Sets the total number of bytes. Before that, no progress is shown. */
  begin(total: number): void;
  /** Adds to the progress. Throws if the user has canceled. */
  advance(bytes: number): void;
}

const PROGRESS_INTERVAL_MS = 100;

export function createExportTasks() {
  const running = new Map<Page, Set<AbortController>>();

  return {
    /** Runs the operation. The answer has `canceled` if the user has stopped it or has closed the window. */
    async run<Answer extends object>(
      page: Page,
      work: (task: ExportTask) => Promise<Answer>,
    ): Promise<Answer | { canceled: true }> {
      const controller = new AbortController();
      const ofPage = running.get(page) ?? new Set();
      running.set(page, ofPage.add(controller));
      const stopListening = page.once('destroyed', () => controller.abort());
      const { task, end } = createTask(page, controller.signal);
      try {
        return await work(task);
      } catch (error) {
        if (controller.signal.aborted) return { canceled: true };
        throw error;
      } finally {
        end();
        stopListening();
        ofPage.delete(controller);
        if (ofPage.size === 0) running.delete(page);
      }
    },

    cancel(page: Page): void {
      for (const controller of running.get(page) ?? []) controller.abort();
    },
  };
}

function createTask(page: Page, signal: AbortSignal): { task: ExportTask; end: () => void } {
  const progress = { completed: 0, total: 0 };
  const report = createThrottle(() => {
    if (!page.destroyed) sendEvent(page, 'vr-builder:export-progress', { ...progress });
  }, PROGRESS_INTERVAL_MS);
  return {
    task: {
      signal,
      begin(total) {
        signal.throwIfAborted();
        Object.assign(progress, { completed: 0, total });
        report.run();
      },
      advance(bytes) {
        signal.throwIfAborted();
        progress.completed = Math.min(progress.total, progress.completed + bytes);
        report.run();
      },
    },
    end: report.cancel,
  };
}
