/** The differences between the cloud copies of teams and those of personal accounts. */

import { randomUUID } from 'node:crypto';
import type { TourId } from '../../../../shared/ids.ts';
import type { VrProject, VrSourceBinding } from '../../../../shared/vr/model.ts';
import { acquireWriteLease, releaseWriteLease } from '../../account/accountWriteLeaseClient.ts';
import { requireVrAccountContext } from '../account/vrAccountScope.ts';
import { digestOf } from './vrSourceContent.ts';
import { createVrTeamSourceClient, type VrTeamSourceClient } from './vrTeamSourceClient.ts';

/** Identifies a cloud copy in every request. */
export interface SourceTarget {
  organizationId?: string;
  projectId: TourId;
}

/** Sent with uploads that need a write lease of the account. */
export interface UploadRight {
  writeId?: string;
  releaseCapability?: string;
}

/**
 * The code that opens, saves and transfers tours takes one of these rule sets as a parameter, so
 * it needs no branches of its own for team and personal copies.
 */
export interface VrSourceFamilyRules {
  client: VrTeamSourceClient;
  /** The maximum number of files in one request for download URLs. */
  assetsPerRead: number;
  localProjectId(target: SourceTarget): string;
  /**
   * Must give the same id for the same input, because a repeated download looks for the existing
   * file under it. Opening a tour uses it only for files that the binding doesn't map yet.
   */
  localAssetId(target: SourceTarget, remoteAssetId: string): string;
  /** Returns null if the project is not bound to this cloud copy. */
  bindingOf(project: VrProject, target: SourceTarget): VrSourceBinding | null;
  bind(project: VrProject, target: SourceTarget, binding: SourceState): VrProject;
  withUploadRight<Result>(upload: (right: UploadRight) => Promise<Result>): Promise<Result>;
}

export interface SourceState extends VrSourceBinding {
  assetHashes: Record<string, string>;
}

export const TEAM_PROJECT_PREFIX = 'vr_project_team_';

export const teamSources: VrSourceFamilyRules = {
  client: createVrTeamSourceClient(),
  assetsPerRead: 32,
  // Both ids go into the digest, so equal project ids in two organizations give two local
  // projects.
  localProjectId: ({ organizationId = '', projectId }) => TEAM_PROJECT_PREFIX + digestOf(organizationId, projectId),
  localAssetId: ({ organizationId = '', projectId }, assetId) =>
    `vr_asset_team_${digestOf(organizationId, projectId, assetId)}`,
  // Both ids must match. A project bound to another organization counts as unbound here.
  bindingOf: ({ teamSource }, { organizationId, projectId }) =>
    teamSource?.organizationId === organizationId && teamSource?.projectId === projectId ? teamSource : null,
  // Takes `assetHashes` out, so a team binding is stored without them, while a personal one keeps
  // them.
  bind: (project, { organizationId = '', projectId }, { assetHashes: _, ...binding }) => ({
    ...project,
    teamSource: { organizationId, projectId, ...binding },
  }),
  // Team uploads run without a lease. The empty right adds no fields when it is spread into the
  // requests.
  withUploadRight: (upload) => upload({}),
};

export const personalSources: VrSourceFamilyRules = {
  client: createVrTeamSourceClient({ personal: true }),
  assetsPerRead: 1,
  localProjectId: ({ projectId }) => projectId,
  // The user id is part of the digest, so two accounts on one computer don't share cached files.
  localAssetId: ({ projectId }, assetId) =>
    `vr_asset_personal_cache_${digestOf(requireVrAccountContext().fence.userId, projectId, assetId)}`,
  // Compares only the user, because a personal tour has the same id here and in the cloud. After a
  // change of account, the old binding yields null.
  bindingOf: ({ personalSource }) =>
    personalSource?.userId === requireVrAccountContext().fence.userId ? personalSource : null,
  bind: (project, _target, binding) => ({
    ...project,
    personalSource: { userId: requireVrAccountContext().fence.userId, ...binding },
  }),
  withUploadRight: underWriteLease,
};

export interface CloudCopy {
  family: VrSourceFamilyRules;
  target: SourceTarget;
  binding: VrSourceBinding;
}

/** Returns null if the tour exists only on this computer. */
export function cloudCopyOf(project: VrProject): CloudCopy | null {
  const { organizationId, projectId = project.id } = project.teamSource ?? {};
  const family = organizationId ? teamSources : personalSources;
  // A team tour's local id is a digest, so its cloud id must come from the binding.
  const target = organizationId ? { organizationId, projectId } : { projectId: project.id };
  const binding = family.bindingOf(project, target);
  return binding && { family, target, binding };
}

async function underWriteLease<Result>(upload: (right: UploadRight) => Promise<Result>): Promise<Result> {
  // Read once before the upload, so that acquiring and releasing name the same account even if the
  // user switches meanwhile.
  const { userId, accountGeneration: generation } = requireVrAccountContext().fence;
  const lease = { operation: 'vr_publish', expectedAccountScope: { userId, generation } } as const;
  const writeId = randomUUID();
  const { releaseCapability } = await acquireWriteLease({ ...lease, writeId });
  let releaseReason: 'completed' | 'failed' = 'failed';
  try {
    // The `await` is needed: without it, `finally` would release the lease while files are still
    // being sent.
    const result = await upload({ writeId, releaseCapability });
    releaseReason = 'completed';
    return result;
  } finally {
    // A lease that can't be released expires.
    await releaseWriteLease({ ...lease, releaseCapability, releaseReason }).catch(() => {});
  }
}
