/*
 * Checks that four submit handlers report failures in the same way, so that the window can rely on
 * their answers. A table maps each tool to a function that builds its handler for a scripted host
 * and sends one valid request. Both tests run over this table: the first scripts failures of the
 * submit and the status, the second a failure while the image is uploaded. A new tool gets both
 * checks by adding an entry to the table.
 */
import sharp from 'sharp';
import { beforeAll, expect, it, vi } from 'vitest';
import type { AiSubmitResult, CropMetadata } from '../../../../shared/channels/ai.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { createMagicEraseSubmit } from './magicEraseHandler.ts';
import { createUpscaleSubmit } from './singleImageSubmit.ts';
import type { SubmitHost } from './submitHost.ts';
import { createTestHost, type HostScript, serverFailure, USER } from './testHost.ts';
import { createSeamlessTextureSubmit } from './textureSubmit.ts';
import { createThreeDSubmit } from './threeDSubmit.ts';

// The handlers log a warning when an image can't be prepared, which the second test causes on
// purpose.
vi.spyOn(console, 'warn').mockImplementation(() => {});

const REQUEST = { expectedUserId: USER, jobId: 'job', boardId: 'board', sourceAssetId: 'photo', sourceNodeId: 'node' };
/**
 * Filled by beforeAll. The table below may refer to it because its functions read it only when a
 * test calls them.
 */
let crop: { base64: string; metadata: CropMetadata };

beforeAll(async () => {
  const outputSize = { width: 64, height: 48 };
  // The texture request gets a real JPEG whose size matches its metadata, 64 by 48.
  const picture = sharp({ create: { ...outputSize, channels: 3, background: '#886644' } }).jpeg();
  crop = { base64: (await picture.toBuffer()).toString('base64'), metadata: { outputSize } };
});

const SUBMITS: Record<string, (host: SubmitHost) => Promise<AiSubmitResult>> = {
  upscale: (host) => createUpscaleSubmit(host)({ ...REQUEST, modelId: 'seedvr', optionId: '4k' }),
  erase: (host) => createMagicEraseSubmit(host)({ ...REQUEST, maskAssetId: 'mask' }),
  model: (host) => createThreeDSubmit(host)(REQUEST),
  texture: (host) =>
    createSeamlessTextureSubmit(host)({
      ...REQUEST,
      selectedCropBase64: crop.base64,
      selectedCropMetadata: crop.metadata,
      analysisCropBase64: crop.base64,
      analysisCropMetadata: crop.metadata,
    }),
};

/** The placeholder of a refused job may be removed only if the server definitely has no such job. */
it.each(Object.entries(SUBMITS))(
  'reports whether the server has no %s job after a failed submit',
  async (_tool, submit) => {
    // Each call creates a new host, so that no script affects the next one.
    const isNotAccepted = async (script: HostScript) => {
      const answer = await submit(createTestHost(script).host);
      return !answer.success && answer.notAccepted === true;
    };
    const refused = serverFailure(402, 'insufficient_credits');
    expect(await isNotAccepted({ submits: [refused] })).toBe(true);
    // The refusal is the same as above, but the status fails too. Without that confirmation the
    // job may exist, so the answer must not claim otherwise.
    expect(await isNotAccepted({ submits: [refused], status: serverFailure(503, 'busy') })).toBe(false);
    // A taken job id and a timeout both leave open whether the server has a job with this id.
    expect(await isNotAccepted({ submits: [serverFailure(409, 'job_id_taken')] })).toBe(false);
    expect(await isNotAccepted({ submits: [serverFailure('timeout', 'late')] })).toBe(false);
  },
);

it.each(Object.entries(SUBMITS))(
  'names the cause if the image of a %s job can’t be uploaded',
  async (_tool, submit) => {
    // A handler may answer with a failure or reject, so both outcomes are reduced to one string.
    // The code is preferred to the error if both are there.
    const reasonAfter = (mirrorFailure: Error) =>
      submit(createTestHost({ mirrorFailure }).host).then(
        (answer) => !answer.success && (answer.code ?? answer.error),
        (error) => error.message,
      );
    // The outer code only says that a lease is uncertain. The expected reason comes from the
    // failed fetch in its cause.
    const offline = codedError('account_write_lease_acquire_uncertain', { cause: new TypeError('fetch failed') });
    expect(await reasonAfter(offline)).toBe('network_unavailable');
    const isFull = 'personal_storage_quota_exceeded';
    expect(await reasonAfter(codedError(isFull))).toBe(isFull);
  },
);
