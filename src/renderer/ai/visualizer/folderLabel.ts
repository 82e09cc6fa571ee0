import type { GroupedFolder } from '../../../shared/library/online/folderGroups.ts';
import { type TextKey, textOf } from '../../locales/index.ts';

/** Returns the name of a folder of online materials, for lists of folders. */
export function folderLabel({ kind, name }: Pick<GroupedFolder, 'kind' | 'name'>): string {
  const label = kind ? textOf(`library:online.kinds.${kind}` as TextKey) : name;
  // The kinds are written in lower case, because they are also used inside the names of materials.
  return label.charAt(0).toUpperCase() + label.slice(1);
}
