/** AI edits of an image, from the window's request to the stored result. */
import sharp from 'sharp';
import { afterAll, expect, it } from 'vitest';
import type { RendererJob } from '../src/shared/channels/job.ts';
import type { LooseRecord } from '../src/shared/records/looseValues.ts';
import { type Program, signUp, startProgram } from './support/program.ts';

let program: Program | undefined;
// The optional call covers a start that failed, when there is no program to kill.
afterAll(() => program?.kill());

/**
 * The ratio is 1000 / 800 = 1.25, and the finished edit must have it again.
 */
const SIZE = { width: 1000, height: 800 };
const EDIT = { feature: 'detail-edit', requestedProvider: 'gemini', requestedTier: 'performance', requestedSize: '1K' };

it('returns an edit with the bounds of its source, whatever padding the provider needed', async () => {
  program = await startProgram();
  const { userId: expectedUserId } = await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  const photo = sharp({ create: { ...SIZE, channels: 3, background: '#b0a090' } });
  const sourceData = (await photo.png().toBuffer()).toString('base64');
  const { assetId } = await program.invoke('asset:save', {
    expectedUserId,
    base64Data: sourceData,
    mimeType: 'image/png',
  });
  // The mask reuses the bytes of the photo, so both images have equal dimensions and can be padded
  // alike.
  const mask = { role: 'manual-edit-mask', data: sourceData, mime: 'image/png' };
  // Preparation returns the source, the extra images and the padding metadata. The submission
  // below needs all three from this one call, because the metadata describes these prepared
  // images.
  const prepared = await program.invoke('detail-edit:prepare-provider-input', {
    sourceData,
    sourceMime: 'image/png',
    extraImages: [mask],
    requestPolicy: EDIT,
  });
  expect(prepared.paddingMetadata).toMatchObject({ kind: 'standard-aspect-edge-pad-resize' });

  // The job gets the prepared bytes as its source, while sourceAssetId still names the stored
  // photo without padding.
  const submitted = await program.invoke('render:submit', {
    expectedUserId,
    jobId: 'edit-1',
    boardId: 'board_1',
    sourceAssetId: assetId,
    sourceNodeId: 'node_1',
    sourceBase64: String(prepared.sourceData),
    preparedSourceMime: String(prepared.sourceMime),
    refImages: prepared.extraImages as LooseRecord[],
    requestPolicy: { ...EDIT, providerInputPadding: prepared.paddingMetadata },
    prompt: 'a green wall',
  });
  expect(submitted).toMatchObject({ success: true, preparedReferenceImages: [{ role: 'manual-edit-mask' }] });

  // The submission answers before the render has ended, so the job list is polled. The one-element
  // array also demands that there is exactly one job.
  const jobs = () => program?.invoke('job:list', { expectedUserId });
  await expect.poll(jobs, { timeout: 240_000 }).toMatchObject([{ id: 'edit-1', status: 'success' }]);
  const [job] = (await jobs()) as [RendererJob];
  const result = await program.invoke('asset:load', { assetId: job.assetId });
  const { dataUrl } = result as { dataUrl: string };
  // The greedy pattern removes everything up to the last comma, so "data:image/png;base64,AAAA"
  // becomes "AAAA". Base64 itself contains no comma.
  const { width, height } = await sharp(Buffer.from(dataUrl.replace(/^.*,/, ''), 'base64')).metadata();
  // Two digits allow a difference below 0.005, so a result 1000 wide may be about 797 to 803 high.
  // Only the ratio is compared, since the result may have another size than the source.
  expect(width / height).toBeCloseTo(SIZE.width / SIZE.height, 2);
});
