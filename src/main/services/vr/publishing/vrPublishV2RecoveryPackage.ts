import { codedError } from '../../../../shared/errors/codedError.ts';
import { SUPPORTED_VIEWER_VERSIONS } from '../../../../shared/vr/publishing/publishShapes.ts';
import { prepareVrPublishV2PackageFromSnapshot, type VrPublishPackagePlan } from './vrPublishV2Package.ts';
import { createVrPublishV2RecoveryJournal, type VrPublishV2RecoveryRecord } from './vrPublishV2RecoveryJournal.ts';

const LEGACY_INTENT_VIEWER_VERSION = 'vr-viewer-v2';

/**
 * Rebuilds the package of an interrupted publication. Records of earlier releases don't contain the version of the
 * viewer, so each known version is tried.
 */
export async function resolveRecoveryPackage(
  record: VrPublishV2RecoveryRecord,
): Promise<{ record: VrPublishV2RecoveryRecord; plan: VrPublishPackagePlan }> {
  const { manifestFingerprint, userId, idempotencyKey } = record;
  const snapshot = await createVrPublishV2RecoveryJournal().readSnapshot(userId, idempotencyKey);
  const legacy = manifestFingerprint ? SUPPORTED_VIEWER_VERSIONS.slice(0, -1) : [LEGACY_INTENT_VIEWER_VERSION];
  const candidates = record.version === 2 ? [record.viewerVersion] : legacy;
  const matches = [];
  let failure: unknown;
  for (const viewerVersion of candidates) {
    const plan = await prepareVrPublishV2PackageFromSnapshot(snapshot, viewerVersion).catch((error) => {
      failure ??= error;
      return null;
    });
    const isSame = !manifestFingerprint || plan?.manifestFingerprint === manifestFingerprint;
    if (plan && isSame) matches.push({ plan, record: { ...record, version: 2, viewerVersion } as const });
  }
  const [match] = matches;
  if (matches.length > 1) throw codedError('vr_publish_recovery_viewer_version_ambiguous');
  if (match) return match;
  throw failure && candidates.length === 1
    ? failure
    : codedError('vr_publish_recovery_manifest_changed', { cause: failure });
}
