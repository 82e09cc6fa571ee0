import { type Injector, IUndoRedoService } from '@univerjs/presets';

/** Joins all commands that `change` executes to one undo step. It ends when the returned promise, if any, is settled. */
export function inOneUndoStep<Result>(injector: Injector, unitId: string, change: () => Result): Result {
  const step = injector.get(IUndoRedoService).beginUndoRedoGroup(unitId, crypto.randomUUID(), 'append');
  const end = () => step.dispose();
  let result: Result | undefined;
  try {
    result = change();
    return result;
  } finally {
    if (result instanceof Promise) void result.then(end, end);
    else end();
  }
}
