import type { VrPublishProgress } from '../../../../shared/channels/vrBuilder.ts';
import type { TourId } from '../../../../shared/ids.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import type { VrTeamSource } from '../../../../shared/vr/publishing/publishShapes.ts';
import type { SaveOptions } from '../sources/vrSourceSaving.ts';

export type OnPublishProgress = (progress: Partial<VrPublishProgress>) => void;

export interface PublishSource {
  /** The tour as it was when the publication started. Its author can edit it while the files are uploaded. */
  readonly tour: LooseRecord;
  readonly teamSource?: VrTeamSource;
}

export interface VrPublishInput extends PublishSource {
  /** The local project id. */
  readonly projectId: TourId;
  readonly slug: string;
  readonly months: number;
}

/** Updates the cloud copy of a tour before it is published, or creates it if there is none. */
export type SyncPersonalSource = (source: { projectId: TourId } & SaveOptions) => Promise<unknown>;
