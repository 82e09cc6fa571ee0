/** The public address of published tours. */
import {
  buildPublishUrl,
  buildReportUrl,
  VR_PUBLISH_PUBLIC_ORIGIN,
} from '../../../../shared/vr/publishing/vrPublishSlugPolicy.ts';
import { canSendTokenTo } from '../../project/collaboration/endpoint/serverAddress.ts';

export const publishUrlOf = (slug: string): string => buildPublishUrl(slug, publicOrigin());
export const reportUrlOf = (slug: string): string => buildReportUrl(slug, publicOrigin());

/**
 * Returns the address from the settings. It is ignored if it is not secure, because visitors enter report passwords
 * there.
 */
function publicOrigin(): string {
  const address = process.env.VR_PUBLISH_PUBLIC_ORIGIN ?? '';
  return canSendTokenTo(address) ? new URL(address).origin : VR_PUBLISH_PUBLIC_ORIGIN;
}
