/**
 * Replaces the editor's messages about protected ranges, which tell users to ask the author for permission. No range is
 * ever protected: a sheet is read-only until its user starts to edit it, and while somebody else is editing it.
 */
import type { ILanguagePack } from '@univerjs/presets';
import { recordOf } from '../../../../shared/records/looseValues.ts';

export interface ReadOnlyTexts {
  title: string;
  detail: string;
}

export function explainReadOnly(texts: ILanguagePack, { title, detail }: ReadOnlyTexts): ILanguagePack {
  const changed = structuredClone(texts);
  for (const { permission } of Object.values(changed).map(recordOf)) {
    const dialog = recordOf(recordOf(permission).dialog);
    const errors = Object.keys(dialog).filter((name) => name.endsWith('Err'));
    Object.assign(
      dialog,
      Object.fromEntries(errors.map((name) => [name, detail])),
      'alert' in dialog && { alert: title },
    );
  }
  return changed;
}
