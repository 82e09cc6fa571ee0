import type { VrPublishReply } from '../../../../shared/channels/vrBuilder.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { i18n } from '../../../locales/index.ts';
import { addToast } from '../../../ui/index.ts';

/** Error texts by a pattern in the code. The first match counts. */
const FAILURES = [
  [/slug_taken|project_mismatch|slug_reserved|vr_publish_(expired|inactive|gc_deleted)/, 'slugTaken'],
  [/already_running|busy/, 'running'],
  [/source_local_conflict|revision_conflict/, 'conflict'],
  [/read_only|lease_required/, 'editedElsewhere'],
  [/asset_size_invalid/, 'fileSize'],
  [/asset_missing/, 'missingFile'],
  [/limit_exceeded|too_large/, 'tooLarge'],
  [/report_password|too_many/, 'wrongCode'],
  [/save_failed/, 'unsaved'],
  [/tour_deleted/, 'deleted'],
  [/disk_full/, 'diskSpace'],
  [/uncertain|unavailable|timeout|account_changed/, 'offline'],
  [/abandoned|expired|not_found|lease_|lineage|manual_review/, 'ended'],
] as const;

/** Returns the answer of a call. Throws an error with its code if the call failed. */
export function publishAnswerOf<Payload extends object>(answer: VrPublishReply<Payload>): { success: true } & Payload {
  if (!answer.success) throw codedError(answer.code ?? answer.error ?? 'vr_publish_desktop_failed');
  return answer;
}

export function publishFailureText(code: string): string {
  const [, name = 'unknown'] = FAILURES.find(([pattern]) => pattern.test(code)) ?? [];
  return i18n.t(`vrPublishing:failures.${name}`);
}

export async function copyLink(link: string): Promise<void> {
  const isCopied = await copyTextToClipboard(link);
  addToast({
    type: isCopied ? 'success' : 'error',
    message: i18n.t(isCopied ? 'vrPublishing:copied' : 'vrPublishing:copyFailed'),
  });
}

export function openLink(url: string): void {
  void invokeMain('link:open-external', { url });
}

async function copyTextToClipboard(text: string): Promise<boolean> {
  return navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  );
}
