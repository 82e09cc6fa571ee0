import { codedError } from '../../../../shared/errors/codedError.ts';
import type { OnPublishProgress } from './publishInput.ts';
import type { VrPublishPackagePlan } from './vrPublishV2Package.ts';
import type { createVrPublishV2ServerClient, VrPublishPrepareAnswer } from './vrPublishV2ServerClient.ts';

type VrPublishV2ServerClient = ReturnType<typeof createVrPublishV2ServerClient>;
type Prepared = Extract<VrPublishPrepareAnswer, { status: 'prepared' }>;
type SignedUploads = Pick<Prepared, 'status' | 'uploads'>;

const UPLOAD_CONCURRENCY = 3;
/** Signed URLs expire after ten minutes. */
const ADDRESS_LIFE_MS = 8 * 60 * 1000;

/**
 * Uploads all files of a package, a few at a time. After an error, it waits until the other transfers have stopped and
 * then throws.
 */
export async function uploadPackage(
  client: Pick<VrPublishV2ServerClient, 'upload'>,
  first: SignedUploads,
  {
    signedAt,
    plan,
    signal,
    report,
    signAgain,
  }: {
    /** The time at which the URLs in `first` were signed. */
    signedAt: number;
    plan: Pick<VrPublishPackagePlan, 'sources'>;
    signal: AbortSignal;
    report: OnPublishProgress;
    signAgain: () => Promise<SignedUploads | Exclude<VrPublishPrepareAnswer, Prepared>>;
  },
): Promise<void> {
  const paths = first.uploads.map(({ path }) => path);
  const failed = new AbortController();
  const either = AbortSignal.any([signal, failed.signal]);
  let signed = { at: signedAt, answer: Promise.resolve<Awaited<ReturnType<typeof signAgain>>>(first) };
  let next = 0;
  let completed = 0;

  async function authorityFor(path: string) {
    // On a slow connection, the upload of a large tour takes longer than the URLs are valid.
    if (Date.now() - signed.at > ADDRESS_LIFE_MS) signed = { at: Date.now(), answer: signAgain() };
    const answer = await signed.answer;
    const found = answer.status === 'prepared' && answer.uploads.find((upload) => upload.path === path);
    if (!found) throw codedError('vr_publish_operation_state_invalid');
    return found;
  }

  async function work(): Promise<void> {
    for (;;) {
      either.throwIfAborted();
      const path = paths[next++];
      if (path === undefined) return;
      const source = plan.sources.get(path);
      if (!source) throw codedError('vr_publish_upload_source_missing');
      await client.upload(await authorityFor(path), source, either);
      completed += 1;
      const percent = Math.round((completed / paths.length) * 90);
      report({ stage: 'uploading', percent, completed, total: paths.length });
    }
  }

  const workers = Array.from({ length: Math.min(UPLOAD_CONCURRENCY, paths.length) }, () =>
    work().catch((error) => {
      failed.abort(error);
      throw error;
    }),
  );
  // Wait until the other transfers have stopped, because the caller may cancel the publication next.
  await Promise.allSettled(workers);
  if (failed.signal.aborted) throw failed.signal.reason;
}
