/**
 * Runs the formulas of the open workbook in a worker, and ends the worker if a formula takes too long. Otherwise, all sums
 * would stay old, even after the user has deleted that formula.
 */
import {
  DataSyncPrimaryController,
  FormulaExecutedStateType,
  IRemoteInstanceService,
  type ISetFormulaCalculationNotificationMutation,
  type ISetFormulaCalculationStartMutation,
  RemoveOtherFormulaMutation,
  SetFormulaCalculationNotificationMutation,
  SetFormulaCalculationStartMutation,
  SetOtherFormulaMutation,
} from '@univerjs/preset-sheets-core';
import { ICommandService, type Injector, UniverInstanceType, type Workbook } from '@univerjs/presets';

/** The worker reports its progress more often, also for large sheets. Its start takes seconds on a busy computer. */
const LONGEST_SILENCE_MS = 20_000;

/** The messages between the editor and its worker. */
interface Message {
  type: number;
  seq: number;
  data?: unknown;
}
const STARTED = 0;
const REQUEST = 100;
const SUCCESS = 201;

type FormulaWorker = ReturnType<typeof createFormulaWorker>;

export function createFormulaWorker(start: () => Worker) {
  // The editor can't change its worker, so the messages of later ones pass through the first.
  const port = start();
  let worker = port;
  let send: (message: Message) => void = port.postMessage.bind(port);
  const unanswered = new Set<number>();
  const receive = (data: Message) => port.dispatchEvent(new MessageEvent('message', { data }));
  const confirm = (seq: number) => receive({ type: SUCCESS, seq, data: true });
  port.addEventListener('message', ({ data }: MessageEvent<Message>) => {
    if (data.type !== REQUEST) unanswered.delete(data.seq);
  });
  port.postMessage = (message: Message) => {
    if (message.type === REQUEST) unanswered.add(message.seq);
    send(message);
  };

  return {
    port,

    /** Starts another worker without a workbook. `whenSent` resolves when the editor has no more changes for the old one. */
    async restart(whenSent: () => Promise<void>): Promise<void> {
      worker.terminate();
      // The new workbook will contain these changes.
      send = ({ type, seq }) => {
        if (type === REQUEST) confirm(seq);
      };
      for (const seq of unanswered) confirm(seq);
      await whenSent();
      const started = start();
      worker = started;
      const waiting: Message[] = [];
      send = (message) => waiting.push(message);
      started.addEventListener('message', ({ data }: MessageEvent<Message>) => {
        if (data.type === STARTED) {
          send = (message) => started.postMessage(message);
          for (const message of waiting.splice(0)) send(message);
        }
        receive(data);
      });
    },

    terminate: () => worker.terminate(),
  };
}

/** After a canceled calculation, the results stay old until the next edit. */
export function endLongCalculations(
  injector: Injector,
  worker: FormulaWorker,
  { workbook, onEnd }: { workbook: () => Workbook | undefined; onEnd: (isCanceled: boolean) => void },
): () => void {
  const commands = injector.get(ICommandService);
  /** The formulas of conditional colors aren't part of the workbook, so each worker needs them again. */
  const colors: { id: string; params?: object }[] = [];
  let isCanceled = false;
  let silence: ReturnType<typeof setTimeout> | undefined;

  async function restart(): Promise<void> {
    await worker.restart(() => injector.get(DataSyncPrimaryController).waitForPendingMutations());
    const current = workbook();
    if (!current) return;
    const created = { unitID: current.getUnitId(), type: UniverInstanceType.UNIVER_SHEET, snapshot: current.save() };
    void injector.get(IRemoteInstanceService).createInstance(created);
    for (const { id, params } of colors.splice(0)) commands.syncExecuteCommand(id, params, LOCAL);
    isCanceled = true;
    onEnd(true);
    // The editor calculates again now if there were edits in the meantime, otherwise after the next one.
    const functionsExecutedState = FormulaExecutedStateType.STOP_EXECUTION;
    commands.syncExecuteCommand(SetFormulaCalculationNotificationMutation.id, { functionsExecutedState }, LOCAL);
  }

  commands.beforeCommandExecuted(({ id, params }) => {
    // The new worker has no results of the old one.
    if (isCanceled && id === SetFormulaCalculationStartMutation.id)
      (params as ISetFormulaCalculationStartMutation).forceCalculation = true;
  });
  commands.onCommandExecuted(({ id, params }) => {
    if (id === SetOtherFormulaMutation.id || id === RemoveOtherFormulaMutation.id) colors.push({ id, params });
    const isStart = id === SetFormulaCalculationStartMutation.id;
    if (!isStart && id !== SetFormulaCalculationNotificationMutation.id) return;
    clearTimeout(silence);
    const { functionsExecutedState: end } = params as ISetFormulaCalculationNotificationMutation;
    if (isStart || end === undefined) silence = setTimeout(() => void restart(), LONGEST_SILENCE_MS);
    else if (end !== FormulaExecutedStateType.STOP_EXECUTION) {
      isCanceled = false;
      onEnd(false);
    }
  });
  return () => clearTimeout(silence);
}

const LOCAL = { onlyLocal: true };
