import { expect, it } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { createPageTrash } from './pageTrash.ts';

it.each([
  ['offers a deleted page again if restoring it failed', 'drawing_document_unsaved', ['hall', 'attic']],
  ['forgets a deleted page that was restored elsewhere', 'drawing_document_page_restore_conflict', ['hall']],
])('%s', async (_, code, expected) => {
  let error: Error | null = null;
  const changePages = async () => {
    if (error) throw error;
    return {} as never;
  };
  const session = { changePages, openPage: async () => {}, documentSpace: { kind: 'personal' }, id: 'plan' } as const;
  const trash = createPageTrash(session);
  for (const pageId of ['hall', 'attic']) await trash.remove(pageId, 'kitchen');
  error = codedError(code);
  await expect(trash.undo()).rejects.toThrow(code);
  expect(trash.deleted.getState()).toEqual(expected);
});
