/*
 * Checks how the preview client treats its input and the server's answer, with a fake request
 * function and an account that stays current. Unsound lists of references must fail before a
 * request is sent. Answers may omit references, but may not add, repeat or leave a row without a
 * location.
 */
import { expect, it, vi } from 'vitest';
import { createPresetPreviewClient } from './presetPreviewClient.ts';

const REF = 'preset:00000000-0000-4000-8000-000000000001:result-thumbnail';
/**
 * The same preset with the source thumbnail, so the two references differ only in their kind.
 */
const OTHER = REF.replace('result', 'source');
const scope = { userId: 'mina', generation: 1 };
const sessions = { captureAccountScope: () => scope, isAccountScopeCurrent: () => true } as never;
const rowOf = (refId: string, changes = {}) => ({
  refId,
  assetId: null,
  assetUrl: 'https://a',
  r2Key: null,
  ...changes,
});

it.each([
  ['nothing', []],
  ['a repeated one', [REF, REF]],
  ['another kind', [REF.replace('result', 'large')]],
])('sends no request for %s', async (_case, refIds) => {
  const requestJson = vi.fn();
  const { resolvePresetPreviewRefs } = createPresetPreviewClient({ requestJson, sessions });
  await expect(resolvePresetPreviewRefs(refIds)).rejects.toMatchObject({ code: 'preset_preview_input_invalid' });
  expect(requestJson).not.toHaveBeenCalled();
});

it.each([
  ['leaves out what the server does not know', [rowOf(REF)], true],
  ['refuses a reference that was not asked for', [rowOf(REF.replace('001:', '002:'))], false],
  ['refuses a row without a location', [rowOf(REF, { assetUrl: '' })], false],
  ['refuses a repeated row', [rowOf(REF), rowOf(REF)], false],
])('%s', async (_case, previews, isTaken) => {
  const requestJson = vi.fn(async () => ({ success: true, previews })) as never;
  // Two references are asked for, so the first case, with one row, is an incomplete answer that is
  // still accepted.
  const asked = createPresetPreviewClient({ requestJson, sessions }).resolvePresetPreviewRefs([REF, OTHER]);
  if (isTaken) expect(await asked).toEqual(previews);
  else await expect(asked).rejects.toMatchObject({ code: 'preset_preview_response_invalid' });
});
