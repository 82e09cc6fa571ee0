import {
  type ISetConditionalRuleMutationParams,
  SetConditionalRuleMutation,
  setConditionalRuleMutationUndoFactory,
} from '@univerjs/preset-sheets-conditional-formatting';
import type { Injector } from '@univerjs/presets';

/** Replaces conditional formats. Call it before they change, because the undo step contains copies of the present ones. */
export function changeRules(injector: Injector, changes: readonly ISetConditionalRuleMutationParams[]) {
  return {
    redos: changes.map((params) => ({ id: SetConditionalRuleMutation.id, params })),
    undos: changes.flatMap((params) => setConditionalRuleMutationUndoFactory(injector, params)),
  };
}
