/** The input and the result of every program that converts a presentation. */
import type { ChildProcess } from 'node:child_process';
import { codedError } from '../../../../../shared/errors/codedError.ts';

export type PresentationKind = 'ppt' | 'pptx';

export interface PresentationEngineRequest {
  sourceFilePath: string;
  /** The folder of this conversion. The source file is not in it. */
  jobDirectory: string;
  /** Where the program must write the PDF, directly in the job folder. */
  outputPdfPath: string;
}

export interface PresentationEngineResult {
  converter: 'libreoffice' | 'powerpoint';
  /** The reason why PowerPoint could not do it. */
  fallbackReason?: string | null;
}

export interface PresentationEngineExecution {
  completion: Promise<PresentationEngineResult>;
  /** Ends every process of this conversion. Throws if one may still be running. */
  terminate(): Promise<void>;
}

export type StartPresentationEngine = (request: PresentationEngineRequest) => PresentationEngineExecution;

export const CONVERSION_TIMEOUT_MS = 5 * 60_000;
export const MAX_OUTPUT_BYTES = 512 * 1024 * 1024;
export const TERMINATION_GRACE_MS = 5_000;

export type TerminateTree = (pid: number, graceMs: number) => Promise<void>;

export interface ProcessEnd {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
}

/**
 * Simultaneous calls of `terminate` share one attempt to end the process. After a failed attempt, the next call tries
 * again.
 */
export function superviseProcess(child: ChildProcess, terminateTree: TerminateTree) {
  let hasEnded = false;
  let ending: Promise<void> | null = null;
  const ended = new Promise<ProcessEnd>((resolve, reject) => {
    const end = (settle: () => void) => () => {
      hasEnded = true;
      settle();
    };
    child.once('error', (cause) =>
      end(() => reject(codedError('board_document_powerpoint_process_launch_failed', { cause })))(),
    );
    // "close" is emitted after "exit", when standard error has been read completely.
    child.once('close', (exitCode, signal) => end(() => resolve({ exitCode, signal }))());
  });

  async function endTree(): Promise<void> {
    const { pid } = child;
    if (hasEnded || pid === undefined) return;
    try {
      await terminateTree(pid, TERMINATION_GRACE_MS);
    } catch (error) {
      if (!hasEnded) throw error;
    }
  }

  return {
    ended,
    async terminate(): Promise<void> {
      ending ??= endTree().finally(() => {
        ending = null;
      });
      await ending;
    },
  };
}
