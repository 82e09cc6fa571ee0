/**
 * Keeps texts such as "1. Floor" and "* without VAT" as they are typed. The editor would turn them into lists when the
 * user presses Space. The number would then be missing in Excel files, on cards and in searches.
 */
import { AfterSpaceCommand, DocAutoFormatService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

export function keepTypedLists(injector: Injector): void {
  // Only the match with the highest priority is applied.
  injector.get(DocAutoFormatService).registerAutoFormat({
    id: AfterSpaceCommand.id,
    priority: 1,
    match: () => true,
    getMutations: () => [],
  });
}
